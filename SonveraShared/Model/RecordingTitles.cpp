#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Kernel/Paths.h"
#include "SonveraShared/Model/Recording.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {

struct Placeholder {
    QStringView name;
    /// For a part of the date.
    const char16_t *pattern = nullptr;
};

/// Each before those that it begins with.
constexpr Placeholder placeholders[] = {{u"$"}, {u"yy", u"yy"}, {u"y", u"yyyy"}, {u"MMMM", u"MMMM"},
    {u"MMM", u"MMM"}, {u"M", u"MM"}, {u"h", u"hh"}, {u"H", u"HH"}, {u"a", u"a"}, {u"m", u"mm"}, {u"s", u"ss"},
    {u"EEEE", u"EEEE"}, {u"E", u"EEE"}, {u"d", u"dd"}, {u"N"}, {u"n"}, {u"c"}};

QString textFor(const Placeholder &placeholder, Date now) {
    if (placeholder.pattern)
        return DatePattern(QString::fromUtf16(placeholder.pattern)).text(now);
    switch (placeholder.name[0].unicode()) {
    case u'$':
        return QStringLiteral("$");
    case u'N':
        return QString::number(UserDefaults::createdRecordingsDailyCount());
    case u'n':
        return QString::number(UserDefaults::createdRecordingsCount());
    default:
        // The running event of a calendar, which this system doesn't know.
        return {};
    }
}

} // namespace

QString Recording::titleFromFormat(const QString &format) {
    const Date now = Date::now();
    QString title;
    for (QStringView rest = format; !rest.isEmpty();) {
        const auto placeholder = std::find_if(std::begin(placeholders), std::end(placeholders),
            [&](const Placeholder &one) { return rest[0] == u'$' && rest.mid(1).startsWith(one.name); });
        const bool isFound = placeholder != std::end(placeholders);
        title += isFound ? textFor(*placeholder, now) : QString(rest[0]);
        rest = rest.mid(isFound ? 1 + placeholder->name.size() : 1);
    }
    return title;
}

QString Recording::defaultTitle() {
    const QString format = UserDefaults::defaultRecordingTitle();
    return titleFromFormat(format.isNull() ? QStringLiteral("$y-$M-$d $h:$m") : format);
}

void Recording::updateFileNameUsingTitleIfNeeded() {
    {
        const std::lock_guard lock(monitor());
        if (!m_needsFileNameUpdateUsingTitle)
            return;
    }
    if (const MemoFileLock::Hold hold = m_fileLock->take())
        renameFileUsingTitle(hold);
}

bool Recording::renameFileUsingTitle(const MemoFileLock::Hold &hold, Error *error) {
    QString title, name;
    {
        const std::lock_guard lock(monitor());
        title = m_row.title;
        name = m_row.fileName;
    }
    ReservedFileName reserved;
    const bool isRenamed = title.isNull() || name.isEmpty() ||
                           !(reserved = reserveUniqueFileName(Paths::pathExtension(name), title, name)) ||
                           renameFile(hold, *reserved, error);
    const std::lock_guard lock(monitor());
    // A title that was given meanwhile is still to come; and one that failed is tried again with the next
    // save.
    if (isRenamed && m_row.title == title && std::exchange(m_needsFileNameUpdateUsingTitle, false))
        markChanged(Row);
    return isRenamed;
}

bool Recording::renameFile(const MemoFileLock::Hold &, const QString &name, Error *error) {
    const Url from = currentURL();
    const bool isUbiquitous = isCurrentURLUbiquitous();
    if (!from)
        return fail(error, Error::cocoa(CocoaError::UbiquityServerNotAvailable));
    const Url to = from.deletingLastPathComponent().appendingPathComponent(name);
    memosLogger()->debug("Moving memo \"%@\" (%@): %@ to %@", title(), uid(), fileName(), to.toString());
    FileCoordinator coordinator(filePresenter());
    bool hasMoved = false;
    const auto move = [&](const Url &current, const Url &next) {
        hasMoved = FileManager::defaultManager().moveItem(current.path(), next.path(), error);
        if (!hasMoved)
            return;
        coordinator.itemMoved(current, next);
        setFileName(next.lastPathComponent(), isUbiquitous);
    };
    coordinator.writeBoth(
        from, FileCoordinator::WritingForMoving, to, FileCoordinator::WritingForReplacing, move, error);
    if (hasMoved)
        memosLogger()->debug("Moved memo \"%@\" (%@) to %@", title(), uid(), to.toString());
    return hasMoved;
}
