#include "SonveraShared/Model/TagList.h"

#include "Tests/Support/QtPrinters.h"

#include <gmock/gmock.h>

TEST(TagListTest, WritesTagsAndReadsThemAgain) {
    EXPECT_EQ(TagList::stringFromTags({u"a"_qs, u"b"_qs}), u"\"a\", \"b\""_qs);
    EXPECT_EQ(TagList::stringFromTags({}), QString());
    const QStringList tags{u"a \"b\""_qs, u"ends in \\"_qs, u"x, y"_qs, u"\n/"_qs, u"[]"_qs};
    const QString string = TagList::stringFromTags(tags);
    EXPECT_EQ(TagList::tagsFromString(string), tags);
    EXPECT_EQ(TagList::tagsFromString(u"[%1]"_qs.arg(string)), tags);
    EXPECT_EQ(TagList::tagsFromString(u" \n"_qs), QStringList());
    EXPECT_EQ(TagList::tagsFromString(u"\"a\", b"_qs), std::nullopt);
    EXPECT_EQ(TagList::descriptionForStringWithTags(u"\"a\", 'b'"_qs), u"a, b"_qs);
}

TEST(TagListTest, FindsWholeTags) {
    const QString string = TagList::stringFromTags({u"Work"_qs, u"Café"_qs});
    EXPECT_TRUE(TagList::stringContainsTag(string, u"work"_qs));
    EXPECT_TRUE(TagList::stringContainsTags(string, {u"CAFE"_qs, u"work"_qs}));
    EXPECT_TRUE(TagList::stringContainsTags(string, {}));
    EXPECT_FALSE(TagList::stringContainsTag(string, u"or"_qs));
    EXPECT_FALSE(TagList::stringContainsTag(string, u", "_qs));
    EXPECT_FALSE(TagList::stringContainsTags({}, {}));
}

TEST(TagListTest, SplitsASearch) {
    const struct {
        const char16_t *string, *text;
        QStringList tags;
    } cases[] = {
        {u"meeting [work]", u"meeting ", {u"work"_qs}},
        {u"[a b][c] d", u"d", {u"a b"_qs, u"c"_qs}},
        {u"1 \\[x\\]", u"1 [x]", {}},
        {u"end [", u"end [", {}},
        {u"[unclosed", u"", {u"unclosed"_qs}},
        {u"a]b", u"a]b", {}},
    };
    for (const auto &[string, text, tags] : cases) {
        const TagList::Search search = TagList::scannString(QString::fromUtf16(string));
        EXPECT_EQ(search.text, QString::fromUtf16(text));
        EXPECT_EQ(search.tags, tags);
    }
    const QString odd = u"[\\] \""_qs;
    EXPECT_EQ(TagList::scannString(TagList::searchStringForTag(odd)).tags, QStringList{odd});
}

TEST(TagListTest, KeepsTheVocabulary) {
    const auto &list = TagList::sharedList();
    int calls = 0, changes = 0;
    const quint64 block = list->addObservingBlock([&](const TagList &) { ++calls; });
    const Observation observation = list->observe(TagList::countKey, [&](const Change &) { ++changes; });
    list->setTags({u"a"_qs});
    EXPECT_EQ(calls, 0);
    list->persistTagsInStringToAllTags(u"\"b\", \"a\", \"b\""_qs);
    EXPECT_EQ(list->tags(), (QStringList{u"a"_qs, u"b"_qs}));
    list->persistTagsToAllTags({u"a"_qs});
    list->removeTagsFromAllTags({u"z"_qs});
    EXPECT_EQ(calls, 1);
    list->removeTagsFromAllTags({u"a"_qs});
    EXPECT_EQ(list->tags(), QStringList{u"b"_qs});
    list->removeObservingBlock(block);
    list->persistTagsToAllTags({u"c"_qs});
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(changes, 4);
}
