/*
 * Keeps the list of all tags in the user defaults and translates tags to and from text. Additions
 * and removals go through change(), which writes the list and calls the observing blocks only if
 * something is different afterwards. Memos' tags are quoted and separated by commas, those in
 * search strings stand in brackets among other text. The stored list tells "Work" from "work",
 * while the search in a memo's tags ignores case and accents.
 */
#include "SonveraShared/Model/TagList.h"

#include "InHouseLibrary/Foundation/Values/DelimitedStrings.h"
#include "Platform/Kernel/Predicate.h"
#include "Platform/Kernel/SystemLog.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <algorithm>

const QString TagList::countKey = u"count"_s;

namespace {

const QString storedKey = u"TagArray"_s;

QString comparable(const QString &tag) {
    return foldedText(tag, IgnoreCase | IgnoreDiacritics);
}

} // namespace

const TagList::Pointer &TagList::sharedList() {
    static const auto list = make<TagList>();
    return list;
}

QStringList TagList::tags() const {
    return QVariant(UserDefaults::standardUserDefaults().array(storedKey)).toStringList();
}

// Announces the change under countKey but doesn't call the observing blocks; change() does that.
void TagList::setTags(const QStringList &tags) {
    const ChangeScope scope(this, countKey);
    UserDefaults::standardUserDefaults().set(storedKey, QVariantList(tags.begin(), tags.end()));
}

void TagList::change(const std::function<void(QStringList &)> &edit) {
    const QStringList before = tags();
    QStringList after = before;
    edit(after);
    if (after == before)
        return;
    setTags(after);
    // The blocks are copied and called without the lock, so that a block may add or remove
    // observers. One that is removed meanwhile can still be called this once.
    std::vector<std::pair<quint64, Block>> blocks;
    {
        const std::lock_guard lock(monitor());
        blocks = m_blocks;
    }
    for (const auto &[token, block] : blocks)
        block(*this);
}

void TagList::persistTagsToAllTags(const QStringList &tags) {
    // Each tag is looked up in the growing list, so one that is given twice is added once.
    change([&](QStringList &all) {
        for (const QString &tag : tags)
            if (!all.contains(tag))
                all.append(tag);
    });
}

// A string with wrong delimiters adds nothing.
void TagList::persistTagsInStringToAllTags(const QString &string) {
    persistTagsToAllTags(tagsFromString(string).value_or(QStringList()));
}

void TagList::removeTagsFromAllTags(const QStringList &tags) {
    change([&](QStringList &all) {
        for (const QString &tag : tags)
            all.removeOne(tag);
    });
}

quint64 TagList::addObservingBlock(const Block &block) {
    const std::lock_guard lock(monitor());
    // Numbers only count up, so an outdated one removes nobody else's block.
    m_blocks.emplace_back(++m_lastBlock, block);
    return m_lastBlock;
}

void TagList::removeObservingBlock(quint64 block) {
    const std::lock_guard lock(monitor());
    std::erase_if(m_blocks, [&](const auto &entry) { return entry.first == block; });
}

// Work and Home become "Work", "Home", which tagsFromString() can read back.
QString TagList::stringFromTags(const QStringList &tags) {
    QStringList texts;
    for (const QString &tag : tags)
        texts.append(KT_stringByAddingBackslashEscapesAndDelimiter(tag, u'"'));
    return texts.join(u", "_s);
}

// No value means wrong delimiters, even if some tags before them were fine; an empty string gives
// an empty list.
std::optional<QStringList> TagList::tagsFromString(const QString &string) {
    QStringList tags;
    Scanner scanner(string);
    // Brackets and commas are optional. For ["Work", "Home"] the first round takes the opening
    // bracket, Work and the comma, the second one Home and the closing bracket.
    while (!scanner.isAtEnd()) {
        // Old versions put brackets around the whole.
        scanner.scanCharacter(u'[');
        QString tag;
        if (!KT_scanString(scanner, &tag)) {
            systemLog("Wrongly delimited tag");
            return {};
        }
        tags.append(KT_stringByReplacingBackslashEscapesAndDelimiters(tag));
        scanner.scanCharacter(u',');
        scanner.scanCharacter(u']');
    }
    return tags;
}

QString TagList::descriptionForStringWithTags(const QString &string) {
    return tagsFromString(string).value_or(QStringList()).join(u", "_s);
}

bool TagList::stringContainsTag(const QString &string, const QString &tag) {
    return stringContainsTags(string, {tag});
}

bool TagList::stringContainsTags(const QString &string, const QStringList &tags) {
    // Needed for an empty list of tags, which every other string contains.
    if (string.isNull())
        return false;
    QStringList known = tagsFromString(string).value_or(QStringList());
    // Both sides are folded, so "cafe" finds "Café".
    std::transform(known.begin(), known.end(), known.begin(), comparable);
    return std::all_of(
        tags.begin(), tags.end(), [&](const QString &tag) { return known.contains(comparable(tag)); });
}

QString TagList::searchStringForTag(const QString &tag) {
    return KT_stringByAddingBackslashEscapesAndLeftDelimiter(tag, u'[', u']');
}

// Splits a search into free text and bracketed tags: plan[Work]\[x\] gives the tag Work and the
// text plan[x]. The escaped brackets stay text.
TagList::Search TagList::scannString(const QString &string) {
    Search search;
    Scanner scanner(string);
    while (!scanner.isAtEnd()) {
        QString piece;
        scanner.scanUpToString(u"[", &piece);
        search.text += piece;
        if (!scanner.scanCharacter(u'['))
            continue;
        // A bracket behind a backslash, or at the very end, begins no tag and is kept as text.
        if (piece.endsWith(u'\\') || scanner.isAtEnd()) {
            search.text += u'[';
            continue;
        }
        // Steps back, since KT_scanString() has to see the opening bracket itself.
        scanner.setLocation(scanner.location() - 1);
        QString tag;
        KT_scanString(scanner, &tag, u'[', u']');
        search.tags.append(KT_stringByReplacingBackslashEscapesAndDelimiters(tag));
    }
    // Backslashes are taken away only now, because the loop needs them to recognize escaped
    // brackets.
    search.text.replace(u"\\["_s, u"["_s).replace(u"\\]"_s, u"]"_s);
    return search;
}
