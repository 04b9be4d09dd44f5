/*
 * Checks a tree of XML nodes: how it is built from text, searched, changed and written again.
 * Nearly all tests go through parse(), which uses a new maker each time and returns the root.
 * Broken input is expected to give both an error and the part of the tree read so far. The later
 * tests keep documents from drawing in other files or growing far beyond their own size.
 */
#include "InHouseLibrary/Foundation/Formats/KTNSXMLTree.h"

#include "Tests/Support/Mutations.h"

#include <QTemporaryDir>

namespace {

KTNSXMLTreeNode::Pointer parse(const QByteArray &text, Error *error = nullptr) {
    return make<KTNSXMLTreeMaker>()->parseXMLData(text, error);
}

TEST(KTNSXMLTree, KeepsTextAndElementsInOrder) {
    Error error;
    const auto root = parse("<r>a<c/>b<![CDATA[<&]]></r>", &error);
    ASSERT_TRUE(root);
    EXPECT_FALSE(error);
    // Text before an element becomes a child without a name, here "a". Text after the last element
    // stays with the parent as its content, joined with the CDATA section, so "b<&" is no third
    // child.
    ASSERT_EQ(root->childArray().size(), 2);
    EXPECT_TRUE(root->firstChild()->name().isNull());
    EXPECT_EQ(root->firstChild()->nextSibling()->name(), u"c"_s);
    EXPECT_FALSE(root->firstChild()->nextSibling()->nextSibling());
    EXPECT_EQ(root->content(), u"b<&"_s);
    // The node's own content comes first and that of its children after it, so this is not the
    // order of the document.
    EXPECT_EQ(root->completeContent(), u"b<&a"_s);
}

TEST(KTNSXMLTree, FindsElementsAndAttributes) {
    const auto root =
        parse("<D:multi xmlns:D='DAV:' xmlns:xlink='x'>\n <D:response>\n  <D:Href xlink:href='u' n='&lt;'>"
              "/a</D:Href>\n </D:response>\n</D:multi>");
    EXPECT_EQ(root->name(), u"multi"_s);
    // The line breaks and blanks between the elements do not become children.
    ASSERT_EQ(root->childArray().size(), 1);
    // Looks at direct children only. The search among all descendants finds the element, without
    // its prefix and regardless of case.
    EXPECT_FALSE(root->firstChildNamed(u"href"_s));
    const auto link = root->firstDescendentNamed(u"href"_s);
    ASSERT_TRUE(link);
    EXPECT_EQ(link->content(), u"/a"_s);
    // Without a prefix any attribute of that name will do. With one it has to match, so "D" finds
    // nothing.
    EXPECT_EQ(link->valueForAttribute(u"href"_s), u"u"_s);
    EXPECT_EQ(link->valueForAttribute(u"href"_s, u"xlink"_s), u"u"_s);
    EXPECT_TRUE(link->valueForAttribute(u"href"_s, u"D"_s).isNull());
    EXPECT_EQ(link->valueForAttribute(u"n"_s), u"<"_s);
}

TEST(KTNSXMLTree, WritesWhatItReads) {
    // br and meta are written without an end tag, but the empty div keeps its own. The line break
    // in the attribute must stay a reference, since a parser would turn a plain one into a blank.
    for (const char *text : {"<p>a &lt;b&gt; &amp; c<br/>d</p>",
             "<p><div></div><meta a=\"&quot;&#10;&lt;\"/></p>", "<en-note>x\u00a0<i>\u00e9</i></en-note>"})
        EXPECT_EQ(parse(text)->XMLString(), QString::fromUtf8(text));
    const auto note = parse("<?xml version='1.0' encoding='ISO-8859-1'?>"
                            "<!DOCTYPE en-note SYSTEM 'http://nowhere.invalid/enml2.dtd'>"
                            "<en-note>a&nbsp;&euro;\xe9</en-note>");
    // Both entities are known although the DTD cannot be fetched, and the last byte is read in the
    // declared encoding.
    EXPECT_EQ(note->content(), u"a\u00a0\u20ac\u00e9"_s);
}

TEST(KTNSXMLTree, AParentCanBeInserted) {
    const auto root = parse("<r><a/><b/></r>");
    const auto between = KTNSXMLTreeNode::node();
    between->setName(u"new"_s);
    root->firstChild()->insertParentNode(between);
    // The new parent is added at the end and not where its child was, so "b" now comes first.
    EXPECT_EQ(root->XMLString(), u"<r><b></b><new><a></a></new></r>"_s);
    EXPECT_EQ(between->parent(), root);
}

TEST(KTNSXMLTree, GivesWhatCameBeforeAnError) {
    QTemporaryDir folder;
    const QString secret = folder.filePath(u"secret"_s);
    QFile file(secret);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("hidden");
    // The text must be on disk before parsing, or its absence from the tree would prove nothing.
    file.close();
    const struct {
        QByteArray text;
        bool hasRoot;
    } cases[] = {{"", false}, {"plain", false}, {"<r><a>x</a><b", true}, {"<r><a></r>", true},
        {QByteArray("<a>").repeated(100000), true},
        {"<!DOCTYPE r [<!ENTITY e SYSTEM 'file://" + secret.toUtf8() + "'>]><r><a/>&e;</r>", true}};
    for (const auto &test : cases) {
        Error error;
        const auto root = parse(test.text, &error);
        EXPECT_TRUE(error) << test.text.left(50).toStdString();
        // A root may come with an error, so callers have to look at both. Without any element
        // there is no root.
        EXPECT_EQ(bool(root), test.hasRoot) << test.text.left(50).toStdString();
        EXPECT_FALSE(root && root->XMLString().contains(u"hidden"_s));
    }
}

TEST(KTNSXMLTree, AShortTextStaysShort) {
    // Used 1000 times, this would grow to ten million letters. The four documents repeat it in
    // text, in attributes, through a second entity and as the default of an attribute.
    const QByteArray longText(10000, 'x');
    for (const QByteArray &text : {"<!DOCTYPE r [<!ENTITY e '" + longText + "'>]><r>" +
                                       QByteArray("<a>&e;</a>").repeated(1000) + "</r>",
             "<!DOCTYPE r [<!ENTITY e '" + longText + "'>]><r>" + QByteArray("<a b='&e;'/>").repeated(1000) +
                 "</r>",
             "<!DOCTYPE r [<!ENTITY e '" + longText + "'><!ENTITY f '" + QByteArray("&e;").repeated(1000) +
                 "'>]><r>&f;</r>",
             "<!DOCTYPE r [<!ATTLIST a b CDATA '" + longText + "'>]><r>" + QByteArray("<a/>").repeated(1000) +
                 "</r>"}) {
        const auto root = parse(text);
        // Refusing the whole document is allowed too and counts as length 0.
        EXPECT_LT(root ? root->XMLString().size() : 0, text.size()) << text.right(40).toStdString();
    }
}

TEST(KTNSXMLTree, SurvivesMutatedText) {
    // Holds one of each construct, so that the mutations reach entities, namespaces, CDATA,
    // comments and character references.
    const QByteArray text =
        "<?xml version='1.0'?><!DOCTYPE r [<!ENTITY e 'x'>]><a:r xmlns:a='b'>t<c d='&amp;e'>&e;"
        "<![CDATA[<>]]></c><!-- - --> &#x20ac;<br/></a:r>";
    forEachMutation(text, 20000, [](const QByteArray &damaged) {
        // Whatever tree comes out of damaged text must also be writable, and its text readable,
        // without a crash.
        if (const auto root = parse(damaged))
            parse(root->XMLString().toUtf8());
    });
}

} // namespace
