#include "Sonvera/Information/MessagesViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Settings/Bundle.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QImageReader>

namespace {
constexpr int ImageSize = 160, ImageDensity = 2;

const QString titleKey = KTUIMessageViewControllerDictionaryKeyTitle;
const QString messageKey = KTUIMessageViewControllerDictionaryKeyMessage;

void keepMemosInCloud(const RecordingList::Pointer &list) {
    UserDefaults::setUseiCloud(true);
    list->setUseiCloud(true);
    MemoFolders::setUseiCloud(true);
}
} // namespace

void MessagesViewController::init(const RecordingList::Pointer &list) {
    KTUIMessageViewController::init();
    m_list = list;
    const QString type = KTUIMessageViewControllerDictionaryKeyType;
    setMessageDescriptions({
        {{type, Information}, {titleKey, QStringLiteral("Messages-Welcome")},
            {messageKey, QStringLiteral("Messages-WelcomeText")},
            {KTUIMessageViewControllerDictionaryKeyDeclineButtonTitle, QStringLiteral("Messages-Start")}},
        {{type, Question}, {titleKey, QStringLiteral("Messages-Cloud")},
            {KTUIMessageViewControllerDictionaryKeyAcceptButtonTitle, QStringLiteral("Messages-UseCloud")},
            {KTUIMessageViewControllerDictionaryKeyDeclineButtonTitle, QStringLiteral("Messages-NotNow")}},
        {{type, Wait}, {titleKey, QStringLiteral("Messages-Moving")}},
        {{type, Information}, {titleKey, QStringLiteral("Messages-NoReminders")},
            {messageKey, QStringLiteral("Messages-NoRemindersText")}},
    });

    // Known long before the welcome is read.
    if (!UserDefaults::isAskedForActivatingiCloud() && !UserDefaults::isUseiCloud()) {
        const auto tell = postedWhileAlive(
            this, [](MessagesViewController &self, bool exists) { self.m_asksForCloud = exists; });
        DispatchQueue::global()->async([tell] {
            const auto container = CloudContainer::shared();
            tell(container && container->containerURL());
        });
        RecordingList::requestHasUbiquitousRecordingsWithHandler(whileAlive(
            this, [](MessagesViewController &self, bool hasMemos) { self.m_hasCloudMemos = hasMemos; }));
    }
    NotificationManager::sharedManager()->getCanNotificationsShowAlerts(
        whileAlive(this, [](MessagesViewController &self, bool canShow) { self.m_canRemind = canShow; }));
}

QImage MessagesViewController::imageForMessageIdentifier(qint64 identifier) const {
    if (identifier != Welcome)
        return {};
    QImageReader reader(Bundle::mainBundle()->pathForResource(QStringLiteral("icon"), QStringLiteral("svg")));
    reader.setScaledSize(QSize(ImageSize, ImageSize) * ImageDensity);
    QImage image = reader.read();
    image.setDevicePixelRatio(ImageDensity);
    return image;
}

QString MessagesViewController::messageForMessageIdentifier(qint64 identifier) const {
    if (identifier == Cloud)
        return m_hasCloudMemos ? localizedText(QStringLiteral("Messages-CloudHasMemos"))
                               : localizedText(QStringLiteral("Messages-CloudText"));
    return KTUIMessageViewController::messageForMessageIdentifier(identifier);
}

KTNSProgress::Pointer MessagesViewController::progressForMessageIdentifier(qint64 identifier) const {
    return identifier == Moving ? m_moving : nullptr;
}

qint64 MessagesViewController::messageIdentifierAfterIdentifier(qint64 identifier, Event event) const {
    if (identifier == Welcome && m_asksForCloud)
        return Cloud;
    if (identifier == Cloud && event == Event::Accepted)
        return Moving;
    return identifier != Reminders && !m_canRemind ? qint64(Reminders) : NoMessage;
}

void MessagesViewController::didReceiveEventType(Event event) {
    if (currentMessageIdentifier() == Cloud) {
        UserDefaults::setAskedForActivatingiCloud(true);
        if (event == Event::Accepted)
            moveMemosIntoCloud();
    }
    KTUIMessageViewController::didReceiveEventType(event);
}

// New ones go there once the others are there: until then, the answer isn't kept.
void MessagesViewController::moveMemosIntoCloud() {
    m_moving = m_list->setRecordingsAreUbiquitous(true);
    m_moving->addProgressListeningBlock([list = m_list](const KTNSProgress::Pointer &moving) {
        if (moving->isComplete())
            MainLoop::shared().post([list] { keepMemosInCloud(list); });
    });
}
