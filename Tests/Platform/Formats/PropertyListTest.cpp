#include "Platform/Formats/PropertyList.h"

#include "Platform/Formats/BinaryPropertyList.h"
#include "Platform/Kernel/Values.h"
#include "Tests/Support/Mutations.h"
#include "Tests/Support/Python.h"

#include <cmath>

using PropertyList::Format;

namespace {

QVariantMap everyKind() {
    QVariantList numbers;
    for (const qint64 number : {0LL, 1LL, 127LL, 255LL, 256LL, 65536LL, 1LL << 32, -1LL, -(1LL << 40)})
        numbers.append(number);
    return {{u"text"_s, u"a<b> & \"c\" 'd'\r\n\tü😀"_s}, {u"empty"_s, QString()},
        {u"Schlüssel & <key>"_s, QByteArray("\0\1\xff", 3)}, {u"integers"_s, numbers}, {u"true"_s, true},
        {u"false"_s, false}, {u"largest"_s, std::numeric_limits<quint64>::max()},
        {u"smallest"_s, std::numeric_limits<qint64>::min()},
        {u"reals"_s, QVariantList{1.0, 0.1, -1e300, 1.0 / 3, HUGE_VAL}},
        {u"dates"_s,
            QVariantList{QVariant::fromValue(Date(0)), QVariant::fromValue(Date(700000001)),
                QVariant::fromValue(Date::distantPast()), QVariant::fromValue(Date::distantFuture())}},
        {u"nested"_s, QVariantList{QVariantMap(), QVariantList(), QVariantList(20, 7)}}};
}

/// Texts of values and kinds, so that 1, 1.0 and true differ.
QByteArray exact(const QVariant &value) {
    return PropertyList::write(value, Format::Binary).toHex();
}

TEST(PropertyList, KeepsValuesAndTheirKinds) {
    for (const Format format : {Format::Binary, Format::Xml}) {
        Error error;
        const QByteArray data = PropertyList::write(everyKind(), format, &error);
        ASSERT_FALSE(error);
        EXPECT_EQ(exact(PropertyList::read(data, &error)), exact(everyKind())) << data.toStdString();
        EXPECT_FALSE(error);
    }
    const QString withZero = u"a"_s + QChar(0) + u"b"_s;
    EXPECT_EQ(PropertyList::read(PropertyList::write(withZero, Format::Binary)).toString(), withZero);
}

TEST(PropertyList, AgreesWithAnIndependentImplementation) {
    const QByteArray rewrite =
        "import plistlib, sys\n"
        "data = sys.stdin.buffer.read()\n"
        "value = plistlib.loads(data)\n"
        "assert value['largest'] == 2**64 - 1 and value['reals'][3] == 1 / 3\n"
        "assert value['Schlüssel & <key>'] == b'\\0\\1\\xff' and value['true'] is True\n"
        "assert value['dates'][1].isoformat() == '2023-03-08T20:26:41'\n"
        "form = plistlib.FMT_BINARY if data[:1] == b'b' else plistlib.FMT_XML\n"
        "sys.stdout.buffer.write(plistlib.dumps(value, fmt=form))\n";
    QVariantMap values = everyKind();
    // Its calendar ends before our distant dates, and its XML loses carriage returns.
    values.insert(u"text"_s, u"a<b> & \"c\" 'd'\n\tü😀"_s);
    values.insert(u"dates"_s, values.value(u"dates"_s).toList().first(2));
    for (const Format format : {Format::Binary, Format::Xml}) {
        const QByteArray data = runPython(rewrite, PropertyList::write(values, format));
        EXPECT_EQ(exact(PropertyList::read(data)), exact(values)) << data.toStdString();
    }
}

TEST(PropertyList, RefusesWhatItCannotWrite) {
    QVariant deep = 1;
    for (int i = 0; i < 100000; ++i)
        deep = QVariantList{deep};
    const QVariantList refused{QVariant(), nullValue(), QVariantList{nullValue()}, deep};
    for (const QVariant &value : refused) {
        for (const Format format : {Format::Binary, Format::Xml}) {
            Error error;
            EXPECT_TRUE(PropertyList::write(value, format, &error).isEmpty());
            EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::PropertyListWriteInvalid));
        }
    }
    EXPECT_TRUE(PropertyList::write(u"\x01"_s, Format::Xml).isEmpty());
    // Taken apart level by level, since the value's own destructor is recursive.
    while (isList(deep)) {
        QVariant inner = deep.toList().first();
        deep = inner;
    }
}

/// A binary list of these objects, the first one on top, with offsets and references of one byte.
QByteArray binary(const QList<QByteArray> &objects) {
    QByteArray data("bplist00");
    QByteArray table;
    for (const QByteArray &object : objects) {
        table.append(char(data.size()));
        data.append(object);
    }
    const char tableOffset = char(data.size());
    return data + table + QByteArray(6, '\0') + "\1\1" + QByteArray(7, '\0') + char(objects.size()) +
           QByteArray(8, '\0') + QByteArray(7, '\0') + tableOffset;
}

TEST(PropertyList, RefusesDamagedAndHostileData) {
    EXPECT_EQ(PropertyList::read(binary({"\x10\x2a"})).toLongLong(), 42);
    QList<QByteArray> doubling;
    for (int i = 1; i <= 40; ++i)
        doubling.append(QByteArray("\xA2") + char(i) + char(i));
    doubling.append("\x09");
    const QByteArray open = "<array>";
    const QList<QByteArray> cases{"", "bplist00", "bplist00" + QByteArray(32, '\0'),
        "bplist00" + QByteArray(32, '\xff'), binary({QByteArray("\xA1\0", 2)}), // a list inside itself
        binary({"\xA1\x05"}),                                                   // no such object
        binary({"\x5F\x13\x7f\xff\xff\xff\xff\xff\xff\xff"}),                   // a text of 2^63 characters
        binary({"\xD1\x01\x01", "\x09"}),                                       // a key that is no text
        binary(doubling),                                                       // 2^40 values
        open.repeated(1000000), "<plist><integer>x</integer></plist>",
        "<plist><dict><string/></dict></plist>", "<plist><string>a</string>",
        "<plist><array><what/></array></plist>", "plain text",
        "<!DOCTYPE p [<!ENTITY a \"aaaaaaaaaa\"><!ENTITY b \"&a;&a;&a;&a;&a;&a;&a;&a;\">"
        "<!ENTITY c \"&b;&b;&b;&b;&b;&b;&b;&b;\"><!ENTITY d \"&c;&c;&c;&c;&c;&c;&c;&c;\">]>"
        "<plist><string>&d;&d;&d;&d;</string></plist>"};
    for (const QByteArray &data : cases) {
        Error error;
        EXPECT_FALSE(PropertyList::read(data, &error).isValid()) << data.left(100).toStdString();
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::PropertyListReadCorrupt));
    }
}

TEST(PropertyList, SurvivesMutatedData) {
    for (const Format format : {Format::Binary, Format::Xml}) {
        forEachMutation(PropertyList::write(everyKind(), format), 20000,
            [](const QByteArray &data) { PropertyList::read(data); });
    }
}

} // namespace
