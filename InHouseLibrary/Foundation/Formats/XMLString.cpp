#include "InHouseLibrary/Foundation/Formats/XMLString.h"

#include "InHouseLibrary/Foundation/Values/KTNSBase64.h"
#include "Platform/Kernel/Format.h"

namespace {
QString numberText(const QVariant &value) {
    if (isBoolean(value))
        return value.toBool() ? u"<true/>"_s : u"<false/>"_s;
    if (isReal(value))
        return format("<real>%f</real>", value);
    return format(
        value.typeId() == QMetaType::ULongLong ? "<integer>%qu</integer>" : "<integer>%qi</integer>", value);
}
} // namespace

QString XMLString(const QVariant &value) {
    if (isText(value))
        return format("<string>%@</string>", value.toString().toHtmlEscaped());
    if (isNumber(value))
        return numberText(value);
    if (isDate(value))
        return format("<date>%@</date>", value);
    if (isData(value))
        return format("<data>%@</data>", KTNSBase64::encode(value.toByteArray()));
    if (isList(value)) {
        QString text = u"<array>"_s;
        for (const QVariant &element : value.toList())
            text += XMLString(element);
        return text + u"</array>"_s;
    }
    if (isMap(value)) {
        QString text = u"<dict>"_s;
        const QVariantMap map = value.toMap();
        for (auto entry = map.begin(); entry != map.end(); ++entry)
            text += format("<key>%@</key>", entry.key().toHtmlEscaped()) + XMLString(entry.value());
        return text + u"</dict>"_s;
    }
    const ObjectPointer object = objectOf(value);
    if (const auto *writing = dynamic_cast<const XMLWriting *>(object.get()))
        return writing->XMLString();
    qWarning("KTLibrary: object of class %s cannot be turned to XML",
        object ? typeid(*object).name() : value.typeName());
    return {};
}
