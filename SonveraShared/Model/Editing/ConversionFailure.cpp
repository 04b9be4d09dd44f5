#include "SonveraShared/Model/Editing/ConversionFailure.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/Format.h"

UserAlert conversionFailure(const QString &memoTitle, const QString &reason) {
    QString message = format(localizedText(u"CreatingCopyFailedAlertViewMSG"_s), memoTitle);
    if (!reason.isEmpty())
        message += u'\n' + reason;
    return {localizedText(u"CreatingCopyFailedAlertViewTitle"_s), message, {}};
}

ConversionFailures::~ConversionFailures() {
    if (m_failures.isEmpty())
        return;
    UserAlert alert = m_failures.size() == 1
                          ? conversionFailure(m_failures.first().name, m_failures.first().reason)
                          : alertOfFailures(localizedText(u"CreatingCopyFailedAlertViewTitle"_s), m_failures);
    if (!m_retries.isEmpty())
        alert.actions.append({localizedText(u"Button-KeepConverting"_s), [retries = m_retries] {
                                  const auto failures = std::make_shared<ConversionFailures>();
                                  for (const Retry &retry : retries)
                                      retry(failures);
                              }});
    alert.present();
}

void ConversionFailures::add(const QString &memoTitle, const QString &reason, const Retry &retry) {
    const std::lock_guard lock(m_mutex);
    m_failures << NamedFailure{memoTitle, reason};
    if (retry)
        m_retries << retry;
}
