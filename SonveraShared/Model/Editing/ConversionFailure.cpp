#include "SonveraShared/Model/Editing/ConversionFailure.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/Format.h"

UserAlert conversionFailure(const QString &memoTitle, const QString &reason) {
    QString message = format(localizedText(u"CreatingCopyFailedAlertViewMSG"_s), memoTitle);
    if (!reason.isEmpty())
        message += u'\n' + reason;
    return {localizedText(u"CreatingCopyFailedAlertViewTitle"_s), message, {}};
}
