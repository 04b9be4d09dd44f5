#pragma once

#include <QVariant>

/// For objects that write themselves as XML.
class XMLWriting {
public:
    virtual ~XMLWriting() = default;
    virtual QString XMLString() const = 0;
};

/// The value as it stands in XML property lists, without white space. Null, with a line in the system's log,
/// for a value of another kind; arrays and dictionaries leave such values out.
QString XMLString(const QVariant &value);
