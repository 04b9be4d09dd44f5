/*
 * Holds XML as a tree of nodes, searches it and writes it as markup, and builds such trees from
 * the events of libxml2's parser. parseXMLData registers the functions of Events, which pass each
 * event to the maker. A start makes a new node the current one, and an end goes back to its
 * parent. Text gathers in m_text until the next start or end decides its place. Parents own their
 * children, while children refer to parents weakly, so whoever uses a tree must hold its root.
 */
#include "InHouseLibrary/Foundation/Formats/KTNSXMLTree.h"

#include "Platform/Kernel/Format.h"

#include <libxml/HTMLparser.h>
#include <libxml/parser.h>

namespace {

/// Line ends and tabs inside an attribute would be read as blanks.
QString escaped(const QString &text, bool isAttribute) {
    // The ampersand is escaped first, or those of the references added here would be escaped
    // again: "a&" and a carriage return become "a&amp;&#13;". The carriage return is replaced
    // outside attributes too, since XML parsers turn a bare one into a line feed.
    QString result = text.toHtmlEscaped().replace(u'\r', u"&#13;"_s);
    if (isAttribute)
        result.replace(u'\n', u"&#10;"_s).replace(u'\t', u"&#9;"_s);
    return result;
}

/// More are taken for an attack on the memory: servers send such documents, and a few bytes make a node.
constexpr qsizetype mostNodes = 1 << 21;

// A plain function for std::all_of, since QChar::isSpace is overloaded.
bool isSpace(QChar character) {
    return character.isSpace();
}

} // namespace

KTNSXMLTreeNode::~KTNSXMLTreeNode() {
    // One after the other, since a tree built by hand may be deep.
    QList<Pointer> doomed = std::move(m_children);
    while (!doomed.isEmpty()) {
        const Pointer node = doomed.takeLast();
        // A count of 1 means that only this loop still holds the node. Its children move to the
        // list before it dies, so its own destructor finds none and nothing recurses. A node held
        // elsewhere keeps all that is below it.
        if (node.use_count() == 1)
            doomed += std::exchange(node->m_children, {});
    }
}

// Doesn't take the node out of an earlier parent; a caller who moves a node has to do that, as
// insertParentNode does.
void KTNSXMLTreeNode::addChildNode(const Pointer &node, qsizetype atIndex) {
    node->m_parent = sharedFrom(this);
    m_children.insert(atIndex, node);
}

void KTNSXMLTreeNode::insertParentNode(const Pointer &node) {
    const Pointer self = sharedFrom(this);
    // Must be read before addChildNode below, which makes `node` the parent. From the children a,
    // this, b the old parent comes to have a, b, node. Without an old parent, `node` is simply the
    // new top.
    const Pointer oldParent = parent();
    node->addChildNode(self);
    if (oldParent) {
        oldParent->removeChildNode(self);
        oldParent->addChildNode(node);
    }
}

KTNSXMLTreeNode::Pointer KTNSXMLTreeNode::nextSibling() const {
    const Pointer parent = this->parent();
    if (!parent)
        return nullptr;
    const QList<Pointer> &siblings = parent->m_children;
    const auto self = std::find_if(
        siblings.begin(), siblings.end(), [this](const Pointer &node) { return node.get() == this; });
    // value() gives null behind the last child. A node taken out with removeChildNode still refers
    // to its former parent but isn't found there, which gives null too. Each call searches from
    // the first sibling, so childArray() is cheaper for visiting all.
    return self == siblings.end() ? nullptr : siblings.value(self - siblings.begin() + 1);
}

KTNSXMLTreeNode::Pointer KTNSXMLTreeNode::firstChildNamed(const QString &name) const {
    for (const Pointer &child : m_children) {
        // Without the test for null, an empty name would match the texts, which have none.
        if (!child->m_name.isNull() && child->m_name.compare(name, Qt::CaseInsensitive) == 0)
            return child;
    }
    return nullptr;
}

KTNSXMLTreeNode::Pointer KTNSXMLTreeNode::firstDescendentNamed(const QString &name) const {
    Pointer found = firstChildNamed(name);
    for (auto child = m_children.begin(); !found && child != m_children.end(); ++child)
        found = (*child)->firstDescendentNamed(name);
    return found;
}

QString KTNSXMLTreeNode::valueForAttribute(const QString &name, const QString &namespaceIdentifier) const {
    // Finds the key exactly as stored, so a name given with its prefix, such as "xlink:href",
    // works here as well.
    if (namespaceIdentifier.isNull() && m_attributes.contains(name))
        return m_attributes.value(name);
    for (auto attribute = m_attributes.begin(); attribute != m_attributes.end(); ++attribute) {
        const QStringList parts = attribute.key().split(u':');
        // The identifier is compared with the prefix written in the document, not with the
        // namespace's address. Keys are sorted, so among several prefixes the first in that order
        // wins.
        if (parts.last() == name && (namespaceIdentifier.isNull() || parts.first() == namespaceIdentifier))
            return attribute.value();
    }
    return {};
}

QString KTNSXMLTreeNode::completeContent() const {
    QString content = m_content;
    for (const Pointer &child : m_children) {
        // In <a>x<b/>y</a>, "x" is a child without a name and "y" the content of a, so the result
        // is "yx". Text inside b doesn't count.
        if (child->m_name.isNull())
            content += child->m_content;
    }
    return content.isEmpty() ? QString() : content;
}

QString KTNSXMLTreeNode::XMLString() const {
    QString out;
    appendXML(out);
    return out;
}

void KTNSXMLTreeNode::appendXML(QString &out) const {
    static const QStringList selfClosing{u"br"_s, u"link"_s, u"meta"_s};
    const bool isElement = !m_name.isNull();
    if (isElement) {
        out += u'<' + m_name;
        for (auto attribute = m_attributes.begin(); attribute != m_attributes.end(); ++attribute)
            out += u' ' + attribute.key() + u"=\""_s + escaped(attribute.value(), true) + u'"';
        // Other empty elements get an end tag, since a reader of HTML takes <p/> for a start tag
        // only. The names are compared with regard to case.
        if (m_content.isEmpty() && m_children.isEmpty() && selfClosing.contains(m_name)) {
            out += u"/>"_s;
            return;
        }
        out += u'>';
    }
    for (const Pointer &child : m_children)
        child->appendXML(out);
    // Stands behind the children because an element's own content is the text after its last
    // child. A text node writes nothing but this.
    out += escaped(m_content, false);
    if (isElement)
        out += u"</"_s + m_name + u'>';
}

QString KTNSXMLTreeNode::description() const {
    return format("<%@: %@: %@>", u"KTNSXMLTreeNode"_s, m_name, m_content.size() > 80 ? u"..."_s : m_content);
}

/// What the parser calls.
struct KTNSXMLTreeMaker::Events {
    // The context is the parser's userData, which parseXMLData sets to the maker.
    static KTNSXMLTreeMaker &maker(void *context) { return *static_cast<KTNSXMLTreeMaker *>(context); }
    // Without a size, the text must end with a zero, as names do. Pieces of content and attribute
    // values don't, and need theirs.
    static QString text(const xmlChar *characters, qsizetype size = -1) {
        return QString::fromUtf8(reinterpret_cast<const char *>(characters), size);
    }

    static void startElement(void *context, const xmlChar *name, const xmlChar *, const xmlChar *, int,
        const xmlChar **, int count, int defaultCount, const xmlChar **attributes) {
        KTNSXMLTreeNode::Attributes found;
        // Each has a name, a prefix, a namespace, and the two ends of its value. Those at the end aren't
        // written at the element: the document type gives them to every element of this name, however long
        // they are.
        for (int i = 0; i < count - defaultCount; ++i, attributes += 5) {
            const QString prefix = attributes[1] ? text(attributes[1]) + u':' : QString();
            // Attributes keep their prefix in the key, while the element's name below is stored
            // without one. Declarations of namespaces come in a separate argument and don't reach
            // the tree.
            found.insert(prefix + text(attributes[0]), text(attributes[3], attributes[4] - attributes[3]));
        }
        maker(context).startElement(text(name), found);
    }
    static void endElement(void *context, const xmlChar *, const xmlChar *, const xmlChar *) {
        maker(context).endElement();
    }
    static void characters(void *context, const xmlChar *characters, int size) {
        QString &collected = maker(context).m_text;
        const QString added = text(characters, size);
        // The parser may deliver one text in several pieces. A piece of blanks is dropped only
        // while nothing is collected; after that it belongs to the text.
        if (maker(context).m_keepsBlanks || !collected.isEmpty() ||
            !std::all_of(added.begin(), added.end(), isSpace))
            collected += added;
    }
    static void block(void *context, const xmlChar *characters, int size) {
        maker(context).m_text += text(characters, size);
    }
    /// An entity that only the document type, which is not fetched, would define: those of HTML are known.
    static void reference(void *context, const xmlChar *name) {
        // For "nbsp" the character 160 is added. An unknown name adds nothing.
        if (const htmlEntityDesc *entity = htmlEntityLookup(name))
            maker(context).m_text += QChar(entity->value);
    }
};

KTNSXMLTreeNode::Pointer KTNSXMLTreeMaker::parseXMLData(const QByteArray &data, Error *parseError) {
    m_root = m_currentNode = nullptr;
    m_text.clear();
    m_nodeCount = 0;

    xmlSAXHandler events{};
    // Without this value libxml2 would ignore the two handlers that know namespaces. Events
    // without a handler, such as comments, leave no trace, so the text on both sides of a comment
    // becomes one.
    events.initialized = XML_SAX2_MAGIC;
    events.startElementNs = &Events::startElement;
    events.endElementNs = &Events::endElement;
    events.characters = &Events::characters;
    events.cdataBlock = &Events::block;
    events.reference = &Events::reference;

    const std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> parser(
        xmlNewParserCtxt(), &xmlFreeParserCtxt);
    *parser->sax = events;
    // With another context than the parser itself, entities that the document defines stay unknown: a short
    // text could grow without limit through them.
    parser->userData = this;
    // libxml2 takes the size as an int. A larger text counts as 0 and is reported below as an
    // error, like an empty one.
    const int size = data.size() <= std::numeric_limits<int>::max() ? int(data.size()) : 0;
    xmlCtxtReadMemory(parser.get(), data.constData(), size, nullptr, nullptr,
        XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING);
    // Tested first, because a document with too many nodes may be well-formed.
    if (m_nodeCount > mostNodes)
        fail(parseError, Error::cocoa(CocoaError::FileReadTooLarge));
    else if (size == 0 || !parser->wellFormed)
        fail(parseError, Error(u"NSXMLParserErrorDomain"_s, parser->errNo,
                             QString::fromUtf8(parser->lastError.message).trimmed()));
    m_areNamespacesKnown = parser->nsWellFormed;
    // After a broken document or one with too many nodes, an element may still be open here.
    m_currentNode = nullptr;
    return m_root;
}

void KTNSXMLTreeMaker::startElement(const QString &name, const KTNSXMLTreeNode::Attributes &attributes) {
    // Counts the element, its attributes and the text waiting before it, which becomes a node too:
    // x<b i="1" j="2"> adds 1 + 2 + 1 = 4. Counting comes first, so the element that passes the
    // limit is no longer built.
    m_nodeCount += 1 + attributes.size() + !m_text.isEmpty();
    if (m_nodeCount > mostNodes)
        return;
    const auto node = KTNSXMLTreeNode::node();
    node->setName(name);
    node->setAttributes(attributes);
    if (m_currentNode) {
        // The waiting text is added before the new element, which keeps the order of the document.
        if (!m_text.isEmpty()) {
            const auto text = KTNSXMLTreeNode::node();
            text->setContent(std::exchange(m_text, {}));
            m_currentNode->addChildNode(text);
        }
        m_currentNode->addChildNode(node);
    } else {
        m_root = node;
    }
    m_currentNode = node;
}

void KTNSXMLTreeMaker::endElement() {
    // Has to match the test in startElement: the end of an element that was never built would
    // otherwise close one further out.
    if (m_nodeCount > mostNodes)
        return;
    if (!m_text.isEmpty())
        m_currentNode->setContent(std::exchange(m_text, {}));
    // Null after the root's end. The parent is held only weakly here and stays alive through
    // m_root.
    m_currentNode = m_currentNode->parent();
}
