/*
 * Sends values through the writer and back through the reader, then feeds the reader damaged
 * bytes, which it must refuse without crashing or using up memory. Both helpers agree on field 0:
 * one writes the value there as an argument, the other reads it from there as "success". Whether a
 * message was whole shows in ok() after reading, not in the value that comes back.
 */
#include "Sonvera/ServiceClients/Evernote/ThriftReader.h"

#include "Sonvera/ServiceClients/Evernote/EdamTypes.h"
#include "Sonvera/ServiceClients/Evernote/ThriftWriter.h"
#include "Tests/Support/Mutations.h"

#include <gmock/gmock.h>

#include <sys/resource.h>

#include "Tests/Support/QtPrinters.h"

namespace {
QByteArray written(const ThriftType &type, const QVariant &value) {
    ThriftWriter writer("getNote");
    writer.writeArgument(0, type, value);
    EXPECT_TRUE(writer.misfit().isNull()) << writer.misfit().toStdString();
    return writer.finish().join();
}

QVariant read(const ThriftType &type, const QByteArray &bytes, bool *ok = nullptr) {
    const ThriftField fields[] = {{0, "success", &type}};
    ThriftReader reader(bytes);
    reader.readMessage();
    // If field 0 is missing, this gives an invalid value and no error, so a test that cares about
    // failure has to pass ok.
    const QVariant answer = reader.read(Thrift::record(fields)).toMap()["success"];
    if (ok)
        *ok = reader.ok();
    return answer;
}

// Holds an empty text, a number beyond 32 bits, a negative fraction, a key outside ASCII, data
// that begins with a zero byte and an empty record at the end of a list.
const QVariantMap note = {{"guid", "g"}, {"title", ""}, {"created", qint64(1) << 40}, {"active", true},
    {"tagGuids", QVariantList{"a", "b"}},
    {"attributes",
        QVariantMap{{"latitude", -1.5}, {"applicationData", QVariantMap{{"keysOnly", QVariantList{"k"}},
                                                                {"fullMap", QVariantMap{{"ä", "b"}}}}}}},
    {"resources",
        QVariantList{QVariantMap{{"width", -2}, {"data", QVariantMap{{"body", QByteArray("\0x", 2)}}}},
            QVariantMap{}}}};

// Fields are matched by number and not by name: the note's empty title comes back as the tag's
// name, and the fields that a tag doesn't have are skipped.
TEST(ThriftReaderTest, ReadsWhatWasWritten) {
    EXPECT_EQ(read(Edam::note, written(Edam::note, note)), note);
    // Who knows fewer fields gets the others' values.
    EXPECT_EQ(read(Edam::tag, written(Edam::note, note)), (QVariantMap{{"guid", "g"}, {"name", ""}}));
}

TEST(ThriftReaderTest, BelievesNoLengths) {
    // The size is given because the bytes contain zeros, at the first of which a plain C string
    // would end.
    const auto damaged = [](const char *bytes, qsizetype size) { return QByteArray(bytes, size); };
    const QByteArray head("\0\0\0\0\2\0\0\0\0", 9);
    const struct {
        const char *name;
        const ThriftType &type;
        QByteArray bytes;
    } cases[] = {
        {"a long text", Edam::text, damaged("\xb\0\0\x7f\xff\xff\xff", 7)},
        {"a negative length", Edam::data, damaged("\xb\0\0\xff\xff\xff\xff", 7)},
        {"a long list", Edam::notebooks, damaged("\xf\0\0\xc\x7f\xff\xff\xff\0", 9)},
        {"a long list that is skipped", Edam::notebooks, damaged("\xf\0\0\2\x7f\xff\xff\xff\0", 9)},
        {"a long map that is skipped", Edam::tag, damaged("\xd\0\0\2\2\x7f\xff\xff\xff\0", 10)},
        {"a type that nobody knows", Edam::tag, damaged("\x40\0\0\0", 4)},
        {"records without an end in records", Edam::tag, QByteArray("\xc\0\1").repeated(100000)},
        {"lists in lists", Edam::tag,
            "\xf" + QByteArray("\0\0\xf\0\0\0\1", 7) + QByteArray("\xf\0\0\0\1", 5).repeated(100000)},
        {"more empty records than memory", Edam::notebooks,
            damaged("\xf\0\0\xc\2\0\0\0", 8) + QByteArray(40'000'000, '\0')},
        {"without what it needs", Edam::notesMetadataList, damaged("\xc\0\0\0\0", 5)},
    };
    // The peak never falls, so one reading after all cases is enough. The cases are built before
    // the first reading, which keeps their own bytes out of the difference.
    rusage before{}, after{};
    ::getrusage(RUSAGE_SELF, &before);
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        // Starts as the opposite of what is expected, so a read that left it alone would fail the
        // test.
        bool ok = true;
        read(c.type, head + c.bytes, &ok);
        EXPECT_FALSE(ok);
    }
    ::getrusage(RUSAGE_SELF, &after);
    // Linux counts in kilobytes, so this is about 400 MB. Were 40,000,000 records kept at even 16
    // bytes each, they alone would take 640 MB.
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 400'000);
}

TEST(ThriftReaderTest, SurvivesDamage) {
    const QByteArray whole = written(Edam::note, note);
    // Runs over the proper beginnings, from no bytes to all but the last; the whole message is
    // left out because it would be read without an error.
    for (qsizetype size = 0; size < whole.size(); ++size) {
        bool ok = true;
        read(Edam::note, whole.first(size), &ok);
        EXPECT_FALSE(ok) << size;
    }
    // The outcome isn't checked, as a changed letter in a text still leaves a readable message.
    // What counts is that the reader returns.
    forEachMutation(whole, 20000, [](const QByteArray &damaged) { read(Edam::note, damaged); });
}
} // namespace
