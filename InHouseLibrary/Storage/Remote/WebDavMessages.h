#pragma once

#include "InHouseLibrary/Foundation/Formats/KTNSXMLTree.h"
#include "Platform/Network/HttpMessage.h"

#include <QVariantMap>

// What goes to and comes from WebDAV servers.
namespace WebDavMessages {
extern const QByteArray propertiesQuery, lockRequest;
HttpRequest request(const QString &method, const Url &url, const QByteArray &body);
/// Sets what can be set: a date, and whatever else has a name that XML allows.
QByteArray propertyUpdate(const QVariantMap &attributes);

/// The document's top element if it has this name. Fills the error when the document is broken.
KTNSXMLTreeNode::Pointer parse(const QByteArray &document, const QString &rootName, Error *error);

struct Item {
    /// Percent-encoded, without a "/" at its end.
    QString path;
    /// The attributes that the server tells; at least the name.
    QVariantMap attributes;
};
/// One response element. Its path is null when it has none.
Item itemOf(const KTNSXMLTreeNode &response);

/// The token that a lock was granted with; null when there is none.
QString lockTokenOf(const KTNSXMLTreeNode &prop);
/// What the server says of the first property that it didn't set; null when all are.
QString refusalIn(const KTNSXMLTreeNode &multistatus);
} // namespace WebDavMessages
