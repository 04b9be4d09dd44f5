#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"

#include <QList>
#include <QMap>

/// An element, or a text between two elements, which has no name.
///
/// An element's own content is the text behind its last child element, or all of its text. Belongs to one
/// thread while it changes.
class KTNSXMLTreeNode : public Object {
public:
    using Pointer = std::shared_ptr<KTNSXMLTreeNode>;
    using Attributes = QMap<QString, QString>;

    static Pointer node() { return make<KTNSXMLTreeNode>(); }
    ~KTNSXMLTreeNode() override;

    const QString &name() const { return m_name; }
    void setName(const QString &name) { m_name = name; }
    Pointer parent() const { return m_parent.lock(); }
    const Attributes &attributes() const { return m_attributes; }
    void setAttributes(const Attributes &attributes) { m_attributes = attributes; }
    const QString &content() const { return m_content; }
    void setContent(const QString &content) { m_content = content; }

    const QList<Pointer> &childArray() const { return m_children; }
    void addChildNode(const Pointer &node) { addChildNode(node, m_children.size()); }
    void addChildNode(const Pointer &node, qsizetype atIndex);
    void removeChildNode(const Pointer &node) { m_children.removeOne(node); }
    /// Puts `node` between this node and its parent, as the parent's last child.
    void insertParentNode(const Pointer &node);

    // Null when there is none.
    Pointer firstChild() const { return m_children.value(0); }
    Pointer nextSibling() const;
    /// Names are compared without regard to case.
    Pointer firstChildNamed(const QString &name) const;
    /// Children first, then what is below each of them.
    Pointer firstDescendentNamed(const QString &name) const;

    /// Without a prefix, attributes of any prefix count, the one without first.
    QString valueForAttribute(const QString &name, const QString &namespaceIdentifier = {}) const;
    /// The node's own content, then that of its texts in order. Null when that is empty.
    QString completeContent() const;
    /// The node and all below it as markup.
    QString XMLString() const;
    QString description() const override;

private:
    void appendXML(QString &out) const;

    QString m_name;
    std::weak_ptr<KTNSXMLTreeNode> m_parent;
    QList<Pointer> m_children;
    Attributes m_attributes;
    QString m_content;
};

/// Builds the tree of an XML document. Names are without their namespace's prefix; nothing is fetched from
/// elsewhere.
class KTNSXMLTreeMaker : public Object {
public:
    /// Blanks with which an element begins, or that stand alone between two, are dropped unless they are
    /// wanted.
    void init(bool keepsBlanks = false) { m_keepsBlanks = keepsBlanks; }
    /// With an error, the tree holds what was read before it.
    KTNSXMLTreeNode::Pointer parseXMLData(const QByteArray &data, Error *parseError = nullptr);

    const KTNSXMLTreeNode::Pointer &root() const { return m_root; }
    /// Whether every prefix stands for a namespace. That one doesn't is no error otherwise.
    bool areNamespacesKnown() const { return m_areNamespacesKnown; }
    /// The element being filled.
    const KTNSXMLTreeNode::Pointer &currentNode() const { return m_currentNode; }

private:
    struct Events;

    void startElement(const QString &name, const KTNSXMLTreeNode::Attributes &attributes);
    void endElement();

    bool m_keepsBlanks = false;
    KTNSXMLTreeNode::Pointer m_root;
    bool m_areNamespacesKnown = true;
    KTNSXMLTreeNode::Pointer m_currentNode;
    /// The text since the last start or end of an element.
    QString m_text;
    qsizetype m_nodeCount = 0;
};
