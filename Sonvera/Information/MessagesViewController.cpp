/*
 * Leads the user through a short series of messages: a welcome, a question about keeping memos in
 * iCloud, the progress of moving them, and a note if reminders can't be shown. init() starts the
 * lookups that decide which of these appear, and their answers arrive in members while the welcome
 * is being read. messageIdentifierAfterIdentifier() reads those members at each step, and
 * didReceiveEventType() acts on the answer to the cloud question before the base class handles the
 * event.
 */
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

// Writes the same choice to the list, the folders and the stored settings. It is called with true
// when a move begins and with false to take that back.
void keepMemosInCloud(const RecordingList::Pointer &list, bool areKept) {
    // First, since whoever hears of the setting moves the memos if the list has another one.
    list->setUseiCloud(areKept);
    MemoFolders::setUseiCloud(areKept);
    UserDefaults::setUseiCloud(areKept);
}
} // namespace

void MessagesViewController::init(const RecordingList::Pointer &list) {
    KTUIMessageViewController::init();
    m_list = list;
    const QString type = KTUIMessageViewControllerDictionaryKeyType;
    // The cloud question has no text here, since messageForMessageIdentifier() chooses it by
    // whether memos were found in the cloud.
    setMessageDescriptions({
        {{type, Information}, {titleKey, u"Messages-Welcome"_s}, {messageKey, u"Messages-WelcomeText"_s},
            {KTUIMessageViewControllerDictionaryKeyDeclineButtonTitle, u"Messages-Start"_s}},
        {{type, Question}, {titleKey, u"Messages-Cloud"_s},
            {KTUIMessageViewControllerDictionaryKeyAcceptButtonTitle, u"Messages-UseCloud"_s},
            {KTUIMessageViewControllerDictionaryKeyDeclineButtonTitle, u"Messages-NotNow"_s}},
        {{type, Wait}, {titleKey, u"Messages-Moving"_s}},
        {{type, Information}, {titleKey, u"Messages-NoReminders"_s},
            {messageKey, u"Messages-NoRemindersText"_s}},
    });

    // Known long before the welcome is read.
    if (!UserDefaults::isAskedForActivatingiCloud() && !UserDefaults::isUseiCloud()) {
        const auto tell = postedWhileAlive(
            this, [](MessagesViewController &self, bool exists) { self.m_asksForCloud = exists; });
        // The container is looked up away from the main thread, and tell brings the answer back to
        // this object if it still exists. Without a container or a URL for it, the cloud question
        // is left out.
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
    QImageReader reader(Bundle::mainBundle()->pathForResource(u"icon"_s, u"svg"_s));
    // Set before reading, so that the SVG is drawn at 160 * 2 = 320 pixels instead of being
    // enlarged afterwards. The pixel ratio of 2 then makes it take up 160 units on screen.
    reader.setScaledSize(QSize(ImageSize, ImageSize) * ImageDensity);
    QImage image = reader.read();
    image.setDevicePixelRatio(ImageDensity);
    return image;
}

QString MessagesViewController::messageForMessageIdentifier(qint64 identifier) const {
    if (identifier == Cloud)
        return m_hasCloudMemos ? localizedText(u"Messages-CloudHasMemos"_s)
                               : localizedText(u"Messages-CloudText"_s);
    return KTUIMessageViewController::messageForMessageIdentifier(identifier);
}

KTNSProgress::Pointer MessagesViewController::progressForMessageIdentifier(qint64 identifier) const {
    return identifier == Moving ? m_moving : nullptr;
}

qint64 MessagesViewController::messageIdentifierAfterIdentifier(qint64 identifier, Event event) const {
    // With a cloud to offer, the welcome leads to the question, and accepting leads to the move.
    // Declining skips the move. Each of these paths ends with the note on reminders if they can't
    // be shown, and after that note nothing follows.
    if (identifier == Welcome && m_asksForCloud)
        return Cloud;
    if (identifier == Cloud && event == Event::Accepted)
        return Moving;
    return identifier != Reminders && !m_canRemind ? qint64(Reminders) : NoMessage;
}

void MessagesViewController::didReceiveEventType(Event event) {
    if (currentMessageIdentifier() == Cloud) {
        // Stored for either answer, so that init() doesn't prepare the question again at a later
        // showing.
        UserDefaults::setAskedForActivatingiCloud(true);
        if (event == Event::Accepted)
            moveMemosIntoCloud();
    }
    // Comes last, so that m_moving is already set when the base class asks for the progress of the
    // moving message.
    KTUIMessageViewController::didReceiveEventType(event);
}

void MessagesViewController::moveMemosIntoCloud() {
    // Kept at once: should the program end meanwhile, its next start moves the rest.
    keepMemosInCloud(m_list, true);
    m_moving = m_list->setRecordingsAreUbiquitous(true);
    // The block holds the list and not this screen, so the choice can be taken back after the
    // screen has gone. Posting makes that change on the main loop, wherever the block runs.
    m_moving->addProgressListeningBlock([list = m_list](const KTNSProgress::Pointer &moving) {
        if (!moving->isComplete())
            MainLoop::shared().post([list] { keepMemosInCloud(list, false); });
    });
}
