/*
 * Builds the logging pane of the settings as a description made in code: a switch for each logger,
 * a choice of level, rows for the log files that exist, and buttons to delete or mail them. The
 * root description's entry for this class names the loggers; editSetting() turns those names into
 * rows and supplies a LogsHelper for the buttons. The rows only store choices in the defaults.
 * updateLoggingForIdentifiers() reads the same keys later and sets the loggers. Listing and
 * deleting files happens on a background queue, and the mail composer is opened back on the main
 * loop.
 */
#include "InHouseLibrary/Interface/Settings/KTUILogsViewController.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/MailFailure.h"
#include "InHouseLibrary/Interface/Controllers/KTUIControllerPresenter.h"
#include "InHouseLibrary/Interface/Settings/KTUILogViewController.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Optional/MailComposer.h"
#include "Platform/Settings/Defaults.h"

#include <limits>

namespace {

using Words = SettingsDescriptionWords;
const QString logsClass = u"KTUILogsViewController"_s;
const QString logClass = u"KTUILogViewController"_s;
constexpr qint64 highLevel = std::numeric_limits<qint64>::max();

// False both for a logger that has no file destination and for one whose file isn't on disk at the
// moment.
bool hasLogFile(const QString &identifier) {
    const auto file = KTNSLogger::loggerForIdentifier(identifier)->firstFileDestination();
    return file && FileManager::defaultManager().fileExists(file->URL().path());
}

// Answers the three names that settingsDescriptionForTitles() writes into its entries. They are
// matched as text only, so renaming one here means renaming it there too.
class LogsHelper : public KTUISettingsHelper {
public:
    void init() {
        addAction(u"deleteLogs"_s, [](const Call &) { deleteLogs(); });
        addAction(u"sendLogs"_s, sendLogs);
        // A composer is made just to see whether there can be one, and dropped at once.
        addMethod(u"EMailAvailable"_s, [](const Call &) { return MailComposer::create() != nullptr; });
    }

private:
    static void deleteLogs() {
        DispatchQueue::global()->async([] {
            auto &files = FileManager::defaultManager();
            const QString folder = KTNSLoggerDestinationFile::defaultURLForLogs().path();
            // The folder goes as a whole, so files of loggers that the description no longer names
            // go too. The loggers are reset last, after the folder has been made anew.
            files.removeItem(folder);
            files.createFolder(folder, true);
            KTNSLogger::resetAllLoggers();
        });
    }

    static void sendLogs(const Call &call) {
        // The row may be deleted while the files are being listed. The QPointer turns null then,
        // which is why each use checks it first.
        const QPointer cell(call.cell);
        if (cell)
            cell->setType(KTUIDetailTableViewCell::Type::Activity);
        DispatchQueue::global()->async([cell] {
            const QString folder = KTNSLoggerDestinationFile::defaultURLForLogs().path();
            QStringList paths = FileManager::defaultManager().contentsOfFolder(folder);
            paths.sort();
            // The listing gives bare names, but attachments need full paths: "a.log" in "/logs"
            // becomes "/logs/a.log".
            for (QString &path : paths)
                path.prepend(folder + u'/');
            MainLoop::shared().post([cell, paths] {
                // Serves as the composer's callback and is also called directly, with an empty
                // error, when no composer can be made. Either way the row stops showing activity.
                const auto stopWaiting = [cell](const Error &error) {
                    if (cell)
                        cell->setType(KTUIDetailTableViewCell::Type::Plain);
                    tellMailFailure(error);
                };
                if (const auto composer = MailComposer::create())
                    composer->composeMail({.attachedPaths = paths}, stopWaiting);
                else
                    stopWaiting({});
            });
        });
    }
};

QStringList defaultIdentifiers() {
    const QVariantMap description =
        settingsDescriptionFromFile(KTUISettingsViewController::defaultSettingsFileName());
    return KTUILogsViewController::identifiersFromSettingsDescription(
        description.value(Words::BaseKeyPreferenceSpecifiers).toList());
}

} // namespace

// Returns at once. Both the description and the stored choices are read when the queued block
// runs, so it applies what is stored by then.
void KTUILogsViewController::updateLoggingForDefaultSettingsIdentifiers() {
    // Opens files, one set of choices after the other.
    static const auto queue = DispatchQueue::serial(u"Logging settings"_s);
    queue->async([] { updateLoggingForIdentifiers(defaultIdentifiers()); });
}

// With the identifiers "A" and "B" this gives KTLoggingLevel, KTLogA and KTLogB. Unlike the update
// above, it reads the description on the calling thread.
QStringList KTUILogsViewController::settingsKeys() {
    QStringList keys{KTUILogsViewControllerUserDefaultsKeyLoggingLevel};
    for (const QString &identifier : defaultIdentifiers())
        keys << KTUILogsViewControllerUserDefaultsKeyLogBaseKey + identifier;
    return keys;
}

// Looks only at the entries given, not into panes nested in them. Several entries for this screen
// are joined in order, and repeated identifiers stay. Finding none counts as a mistake in the
// description.
QStringList KTUILogsViewController::identifiersFromSettingsDescription(const QVariantList &entries) {
    QStringList identifiers;
    for (const QVariant &element : entries) {
        const QVariantMap entry = element.toMap();
        if (entry.value(Words::KeyChildPaneClass) == logsClass)
            identifiers << entry.value(KTUILogsViewControllerKeyLogIdentifiers).toStringList();
    }
    if (identifiers.isEmpty())
        assertionFailure(u"Did not find any identifiers from settings description"_s);
    return identifiers;
}

void KTUILogsViewController::updateLoggingForIdentifiers(const QStringList &identifiers) {
    const Defaults &store = Defaults::standard();
    const qint64 level = store.integer(KTUILogsViewControllerUserDefaultsKeyLoggingLevel);
    // The level row offers 1, 3 and the largest number, never 0. Without one of its values the
    // loggers are left as they are.
    if (level == 0)
        return;
    for (const QString &identifier : identifiers) {
        const bool isOn = store.boolean(KTUILogsViewControllerUserDefaultsKeyLogBaseKey + identifier);
        const auto logger = KTNSLogger::loggerForIdentifier(identifier);
        logger->setLoggingToFile(isOn);
        // A logger that is switched off gets 1, the value for none, whatever level is stored. With
        // level 3 and only "A" on, "A" writes its file at 3, while "B" writes no file and gets 1.
        logger->setLevel(isOn ? level : 1);
    }
}

QVariantList KTUILogsViewController::settingsDescriptionForTitles(
    const QStringList &givenTitles, const QStringList &identifiers) {
    const QStringList &titles = givenTitles.isEmpty() ? identifiers : givenTitles;
    // Titles are taken by the index of their identifier, so the two lists must be equally long and
    // in the same order.
    if (titles.size() != identifiers.size())
        assertionFailure(u"Expected same number of titles and values"_s);

    QVariantList entries, files;
    for (qsizetype i = 0; i < identifiers.size(); ++i) {
        entries << QVariantMap{{Words::KeyType, Words::CellTypeToggleSwitchSpecifier},
            {Words::KeyTitle, titles[i]},
            {Words::KeyKey, KTUILogsViewControllerUserDefaultsKeyLogBaseKey + identifiers[i]},
            {Words::KeyDefaultValue, false}};
        // Here the key is the bare identifier, without the prefix of the defaults. Which files
        // exist is asked once, now; a file that appears later gets its row when the description is
        // built again.
        if (hasLogFile(identifiers[i]))
            files << QVariantMap{{Words::KeyType, Words::CellTypeViewControllerSpecifier},
                {Words::KeyTitle, titles[i]}, {Words::KeyKey, identifiers[i]},
                {Words::KeyChildPaneClass, logClass}};
    }
    const QVariantMap group{{Words::KeyType, Words::CellTypeGroupSpecifier}};
    // A pane without rows would explain nothing, so a lone group with a footer says that there are
    // no logs.
    if (files.isEmpty()) {
        QVariantMap empty = group;
        empty[Words::KeyGroupFooterText] = localizedText(u"IsEmpty"_s);
        files << empty;
    }
    // Level titles and values belong together by position, so a new level needs an entry in both
    // lists. The default must be one of the values.
    entries << group
            << QVariantMap{{Words::KeyType, Words::CellTypeMultiValueSpecifier},
                   {Words::KeyTitle, localizedText(u"Setting-Title-LoggingLevel"_s)},
                   {Words::KeyKey, KTUILogsViewControllerUserDefaultsKeyLoggingLevel},
                   {Words::KeyDefaultValue, highLevel},
                   {Words::KeyMultiValueTitles,
                       QVariantList{localizedText(u"Setting-Value-LoggingLevelNone"_s),
                           localizedText(u"Setting-Value-LoggingLevelLow"_s),
                           localizedText(u"Setting-Value-LoggingLevelHigh"_s)}},
                   {Words::KeyMultiValueValues, QVariantList{qint64(1), qint64(3), highLevel}}}
            << group
            << QVariantMap{{Words::KeyType, Words::CellTypeChildPaneSpecifier},
                   {Words::KeyTitle, localizedText(u"Setting-Title-ViewLogs"_s)},
                   {Words::BaseKeyPreferenceSpecifiers, files}}
            << QVariantMap{{Words::KeyType, Words::CellTypeButtonSpecifier},
                   {Words::KeyTitle, localizedText(u"Setting-Title-DeleteLogs"_s)},
                   {Words::KeyButtonSelector, u"deleteLogs:"_s}, {Words::KeyButtonConfirm, true}}
            << QVariantMap{{Words::KeyType, Words::CellTypeButtonSpecifier},
                   {Words::KeyTitle, localizedText(u"Setting-Title-SendLogs"_s)},
                   {Words::KeyButtonSelector, u"sendLogs:"_s}, {Words::KeyCondition, u"EMailAvailable"_s}};
    return entries;
}

// The helper that is passed in goes unused, because the entries built here name methods of
// LogsHelper. The base class gets a new pane entry in place of the given one, and also marks this
// screen as a pane whose parent stores the changes.
void KTUILogsViewController::editSetting(const QVariantMap &setting, const ObjectPointer &) {
    m_identifiers = setting.value(KTUILogsViewControllerKeyLogIdentifiers).toStringList();
    m_titles = setting.value(KTUILogsViewControllerKeyLogTitles).toStringList();
    KTUISettingsViewController::editSetting(
        {{Words::KeyTitle, localizedText(u"Setting-Title-Logs"_s)},
            {Words::KeyType, Words::CellTypeChildPaneSpecifier},
            {Words::BaseKeyPreferenceSpecifiers, settingsDescriptionForTitles(m_titles, m_identifiers)}},
        make<LogsHelper>());
}

// Descriptions name screens by text, so this must have run before a row that names either class is
// opened.
void registerLogScreens() {
    ClassRegistry::shared().add(
        logsClass, [] { return make<KTUILogsViewController>(); }, KTUIControllerPurpose);
    ClassRegistry::shared().add(
        logClass, [] { return make<KTUILogViewController>(); }, KTUIControllerPurpose);
}
