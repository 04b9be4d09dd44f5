/*
 * Checks the three forms in which tags occur: the text stored with a memo, the bracketed words in
 * a search, and the shared list of known tags. Stored tags are quoted and separated by commas, and
 * they must come back unchanged even with quotes, commas, backslashes or line breaks in them. The
 * shared list outlives a test, so the last one sets its content before it counts notices.
 */
#include "SonveraShared/Model/TagList.h"

#include "Tests/Support/QtPrinters.h"

#include <gmock/gmock.h>

TEST(TagListTest, WritesTagsAndReadsThemAgain) {
    EXPECT_EQ(TagList::stringFromTags({u"a"_s, u"b"_s}), u"\"a\", \"b\""_s);
    EXPECT_EQ(TagList::stringFromTags({}), QString());
    const QStringList tags{u"a \"b\""_s, u"ends in \\"_s, u"x, y"_s, u"\n/"_s, u"[]"_s};
    const QString string = TagList::stringFromTags(tags);
    EXPECT_EQ(TagList::tagsFromString(string), tags);
    // The same text in brackets, as a list, is read alike.
    EXPECT_EQ(TagList::tagsFromString(u"[%1]"_s.arg(string)), tags);
    EXPECT_EQ(TagList::tagsFromString(u" \n"_s), QStringList());
    // One tag without quotes makes the whole text invalid, which is told apart from blank text
    // with its empty list. The description below is more lenient and accepts single quotes.
    EXPECT_EQ(TagList::tagsFromString(u"\"a\", b"_s), std::nullopt);
    EXPECT_EQ(TagList::descriptionForStringWithTags(u"\"a\", 'b'"_s), u"a, b"_s);
}

TEST(TagListTest, FindsWholeTags) {
    const QString string = TagList::stringFromTags({u"Work"_s, u"Café"_s});
    EXPECT_TRUE(TagList::stringContainsTag(string, u"work"_s));
    // Neither case nor accents matter: "CAFE" finds "Café".
    EXPECT_TRUE(TagList::stringContainsTags(string, {u"CAFE"_s, u"work"_s}));
    EXPECT_TRUE(TagList::stringContainsTags(string, {}));
    // A part of a tag is no match, nor is the text between two tags.
    EXPECT_FALSE(TagList::stringContainsTag(string, u"or"_s));
    EXPECT_FALSE(TagList::stringContainsTag(string, u", "_s));
    // Asking for no tags succeeds on a memo that has some, as above, but not on one without any.
    EXPECT_FALSE(TagList::stringContainsTags({}, {}));
}

TEST(TagListTest, SplitsASearch) {
    const struct {
        const char16_t *string, *text;
        QStringList tags;
    } cases[] = {
        {u"meeting [work]", u"meeting ", {u"work"_s}},
        {u"[a b][c] d", u"d", {u"a b"_s, u"c"_s}},
        {u"1 \\[x\\]", u"1 [x]", {}},
        {u"end [", u"end [", {}},
        {u"[unclosed", u"", {u"unclosed"_s}},
        {u"a]b", u"a]b", {}},
    };
    for (const auto &[string, text, tags] : cases) {
        const TagList::Search search = TagList::scannString(QString::fromUtf16(string));
        EXPECT_EQ(search.text, QString::fromUtf16(text));
        EXPECT_EQ(search.tags, tags);
    }
    // A tag that itself holds brackets, a backslash and a quote has to be escaped to survive the
    // way through the search field.
    const QString odd = u"[\\] \""_s;
    EXPECT_EQ(TagList::scannString(TagList::searchStringForTag(odd)).tags, QStringList{odd});
}

TEST(TagListTest, KeepsTheVocabulary) {
    const auto &list = TagList::sharedList();
    int calls = 0, changes = 0;
    const quint64 block = list->addObservingBlock([&](const TagList &) { ++calls; });
    const Observation observation = list->observe(TagList::countKey, [&](const Change &) { ++changes; });
    list->setTags({u"a"_s});
    // Setting the whole list reaches the observers of the count but not the blocks.
    EXPECT_EQ(calls, 0);
    // "a" is known and "b" comes twice, so one tag is added and the block is called once.
    list->persistTagsInStringToAllTags(u"\"b\", \"a\", \"b\""_s);
    EXPECT_EQ(list->tags(), (QStringList{u"a"_s, u"b"_s}));
    list->persistTagsToAllTags({u"a"_s});
    list->removeTagsFromAllTags({u"z"_s});
    EXPECT_EQ(calls, 1);
    list->removeTagsFromAllTags({u"a"_s});
    EXPECT_EQ(list->tags(), QStringList{u"b"_s});
    list->removeObservingBlock(block);
    list->persistTagsToAllTags({u"c"_s});
    EXPECT_EQ(calls, 2);
    // The count changed with a set, b added, a removed and c added. The block heard of the middle
    // two, as it was gone before c.
    EXPECT_EQ(changes, 4);
}
