/*
 * Turns notes into HTML pages and such pages, or plain text, back into note documents.
 * HTMLForNote() parses a note's content and has modifyNode() walk the tree, which wraps the note
 * in a page and puts the bytes of its media into the elements themselves.
 * contentsWithoutHTMLFrame() goes the other way on the text of the page: it takes the bytes out
 * again, cuts off the frame and builds a document from the rest. The two directions depend on each
 * other: the frame and the hash attributes that the first writes are what the second looks for.
 */
#include "InHouseLibrary/Storage/Remote/EvernoteContent.h"

#include "InHouseLibrary/Foundation/Formats/KTNSXMLTree.h"
#include "InHouseLibrary/Foundation/Network/KTUINetworkActivityManager.h"
#include "InHouseLibrary/Foundation/Values/DataExtensions.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"

#include <QRegularExpression>

#include <libxml/HTMLparser.h>

namespace {
using Node = KTNSXMLTreeNode;

const QString documentHead = u"<?xml version=\"1.0\" encoding=\"UTF-8\"?>"
                             "<!DOCTYPE en-note SYSTEM \"http://xml.evernote.com/pub/enml2.dtd\">"_s;

/// Names of characters that the document type doesn't have make a document unreadable, but not to a parser
/// that hasn't seen the type.
bool hasKnownEntitiesOnly(const QString &markup) {
    // Numeric references aren't matched, as a name has to begin with a letter. The name apos
    // passes without a lookup because XML itself defines it.
    static const QRegularExpression entity(u"&([A-Za-z][A-Za-z0-9]*);"_s);
    for (const QRegularExpressionMatch &match : entity.globalMatch(markup))
        if (match.captured(1) != u"apos" &&
            !htmlEntityLookup(reinterpret_cast<const xmlChar *>(match.captured(1).toLatin1().constData())))
            return false;
    return true;
}

bool isMarkup(const QString &text) {
    Error error;
    // The text is parsed inside a whole document, so that it may have several elements side by
    // side, or none, and still have one root.
    make<KTNSXMLTreeMaker>()->parseXMLData(noteDocument(text).toUtf8(), &error);
    return !error && hasKnownEntitiesOnly(text);
}

/// XML has no way to write them, and the ends of lines have one character.
QString withoutControlCharacters(QString text) {
    // Tab and line feed are the two control characters below a blank that stay. A carriage return
    // goes, so a line end of both becomes a single line feed.
    static const QRegularExpression characters(u"[\\x{0}-\\x{8}\\x{b}-\\x{1f}\\x{fffe}\\x{ffff}]"_s);
    return text.remove(characters);
}

void setAttribute(Node &node, const QString &name, const QString &value) {
    Node::Attributes attributes = node.attributes();
    attributes.insert(name, value);
    node.setAttributes(attributes);
}

Node::Pointer newNode(const QString &name, const Node::Attributes &attributes = {}) {
    const auto node = Node::node();
    node->setName(name);
    node->setAttributes(attributes);
    return node;
}

/// The note itself becomes the page's body; answers the page.
Node::Pointer putIntoPage(Node &note) {
    const auto page = newNode(u"html"_s), head = newNode(u"head"_s);
    note.setName(u"body"_s);
    // The page takes the note's place above it, and the head then goes in at 0 to stand before the
    // body. modifyNode() goes on with the children of the note, not of the page, so it doesn't
    // visit what is added here.
    note.insertParentNode(page);
    page->addChildNode(head, 0);
    head->addChildNode(newNode(
        u"meta"_s, {{u"http-equiv"_s, u"Content-type"_s}, {u"content"_s, u"text/html; charset=UTF8"_s}}));
    return page;
}

bool fillMedia(Node &media, EDAMNoteStore &store, const QString &noteGuid, Error *error) {
    const QString type = media.valueForAttribute(u"type"_s);
    // The note names its media by the hash of their bytes, written in hex, while the store is
    // asked with the bytes of the hash. The attribute stays in the element: withoutMediaData()
    // recognises by it what came from the note.
    const QByteArray hash = KT_dataFromHexValue(media.valueForAttribute(u"hash"_s));
    if (type.contains(u"image", Qt::CaseInsensitive)) {
        media.setName(u"img"_s);
    } else if (type.contains(u"audio", Qt::CaseInsensitive)) {
        media.setName(u"audio"_s);
        // Without them, nobody could have it played.
        setAttribute(media, u"controls"_s, u"controls"_s);
    }
    Error reason;
    const auto resource = store.getResourceByHash(noteGuid, hash, {.data = true}, &reason);
    // Where only the file is gone, the note still has the rest.
    if (!resource)
        return reason.is(EDAMErrorDomain, EDAMError::NotFound) || fail(error, reason);
    const QByteArray body = resource->value(u"data"_s).toMap().value(u"body"_s).toByteArray();
    setAttribute(media, u"src"_s, u"data:"_s + type + u";base64,"_s + KT_base64Encoding(body));
    return true;
}

/// Answers what stands at the node's place then; null on failure.
Node::Pointer modifyNode(
    const Node::Pointer &node, EDAMNoteStore &store, const QString &noteGuid, Error *error) {
    Node::Pointer result = node;
    if (node->name() == u"en-note")
        result = putIntoPage(*node);
    else if (node->name() == u"en-media" && !fillMedia(*node, store, noteGuid, error))
        return nullptr;
    // The tree is changed in place, parents before children. The first failure ends the walk and
    // leaves the tree half changed, so the caller must drop it.
    const QList<Node::Pointer> children = node->childArray();
    const bool isDone = std::all_of(children.begin(), children.end(),
        [&](const Node::Pointer &child) { return modifyNode(child, store, noteGuid, error) != nullptr; });
    return isDone ? result : nullptr;
}

/// Undoes what fillMedia() does.
QString withoutMediaData(const QString &page) {
    // Needs a hash attribute and a closing tag right after the opening one, so a picture that has
    // no hash stays as it is. An img with hash="ab" and a src that begins with data: becomes an
    // empty en-media with hash="ab" alone.
    static const QRegularExpression media(u"<(img|audio|en-media)( [^<>]*?\\bhash=\"[^<>]*+)></\\1>"_s);
    static const QRegularExpression added(u" (?:src=\"data:[^\"]*+\"|controls=\"controls\")"_s);
    QString result;
    qsizetype end = 0;
    for (const QRegularExpressionMatch &match : media.globalMatch(page)) {
        result += QStringView(page).sliced(end, match.capturedStart() - end);
        result += u"<en-media"_s + match.captured(2).remove(added) + u"/>"_s;
        end = match.capturedEnd();
    }
    return result.append(QStringView(page).sliced(end));
}
} // namespace

QString noteDocument(const QString &body, const QString &attributes) {
    return documentHead + u"<en-note"_s + attributes + u'>' + body + u"</en-note>"_s;
}

QString noteBodyFromText(const QString &text) {
    // Has to come before the parsing, which one such character would make fail: the whole text
    // would then be escaped and its tags shown as text.
    QString body = withoutControlCharacters(text);
    if (!isMarkup(body))
        body = body.toHtmlEscaped();
    // Where there are tags, they say where lines end.
    return body.contains(u'<') ? body : body.replace(u'\n', u"<br/>"_s);
}

QString noteDocumentFromText(const QString &text) {
    return text.contains(u"<en-note") ? text : noteDocument(noteBodyFromText(text));
}

QString HTMLForNote(EDAMNoteStore &store, const QString &guid, Error *error) {
    const NetworkActivity activity;
    const auto note = store.getNote(guid, {.content = true}, error);
    if (!note)
        return {};
    Error damage;
    const auto root =
        make<KTNSXMLTreeMaker>(true)->parseXMLData(note->value(u"content"_s).toString().toUtf8(), &damage);
    // A tree that comes along with an error is refused too, so that a part of a note isn't taken
    // for all of it.
    if (!root || damage) {
        fail(error, damage);
        return {};
    }
    const auto page = modifyNode(root, store, guid, error);
    return page ? page->XMLString() : QString();
}

MappedFile contentsWithoutHTMLFrame(const MappedFile &contents) {
    if (!contents.view().startsWith("<html><head>") || !contents.view().isValidUtf8())
        return contents;
    // The attributes of the body are those that the note element had, and go back to it with their
    // leading blank. The first part stops at the first body that follows a head, the second
    // reaches to the last closing tags.
    static const QRegularExpression frame(u"\\A.*?</head><body([^<>]*)>(.*)</body></html>\\s*\\z"_s,
        QRegularExpression::DotMatchesEverythingOption);
    const QString page = withoutMediaData(QString::fromUtf8(contents.view()));
    const QRegularExpressionMatch match = frame.match(page);
    return match.hasMatch()
               ? MappedFile(noteDocument(noteBodyFromText(match.captured(2)), match.captured(1)).toUtf8())
               : contents;
}
