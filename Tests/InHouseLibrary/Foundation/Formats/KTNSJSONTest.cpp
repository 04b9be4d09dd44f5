/*
 * Checks a lenient JSON reader and its writer, the building of objects from dictionaries with a
 * class name, and the escaping of delimited strings. The fixture registers Pair for JSON and
 * gathers the log lines, because the reader reports many of its refusals only there. Fixed cases
 * pin down what is accepted, left out or refused. Random documents must then survive writing and
 * reading, also by way of Python, and mutated ones must merely be read to an end.
 */
#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"

#include "InHouseLibrary/Foundation/Values/DelimitedStrings.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/Url.h"
#include "Platform/Kernel/Values.h"
#include "Tests/Support/Mutations.h"
#include "Tests/Support/Python.h"

#include <cmath>
#include <limits>

namespace {

// A minimal object that can be stored as JSON: its two values may hold anything, so dates, data
// and URLs can be nested in it.
class Pair : public Object, public KTNSJSONProtocol {
public:
    QString archivedClassName() const override { return u"Pair"_s; }
    // The answer decides whether the object comes about. A dictionary without "first" gives no
    // Pair, and the reader returns an invalid value.
    bool KT_initWithDictionary(const QVariantMap &dictionary) override {
        first = dictionary.value(u"first"_s);
        second = dictionary.value(u"second"_s);
        return first.isValid();
    }
    QVariantMap KT_dictionaryRepresentationUsingManager(const KTNSJSONClassManager &manager) const override {
        // Begins with the entry for the class, by which the reader finds out later what to build.
        QVariantMap dictionary = manager.dictionaryTaggedForInstance(*this);
        dictionary.insert(u"first"_s, first);
        dictionary.insert(u"second"_s, second);
        return dictionary;
    }
    QVariant first;
    QVariant second;
};

class KTNSJSONTest : public testing::Test {
protected:
    KTNSJSONTest() {
        registerJSONClass<Pair>(u"Pair"_s);
        setSystemLogHandler([this](const QString &line) { log.append(line); });
    }
    // The handler holds a pointer to this fixture and must not outlive it.
    ~KTNSJSONTest() override { setSystemLogHandler({}); }

    static QVariant read(const char *text) { return KTNSJSON::objectWithJSONString(QString::fromUtf8(text)); }
    /// What was read, written again.
    static QString again(const char *text) {
        // Writing back makes results comparable as text. The word stands for an invalid value and
        // differs from anything the writer gives in these cases.
        const QVariant value = read(text);
        return value.isValid() ? KTNSJSON::JSONForObject(value) : u"nothing"_s;
    }

    QStringList log;
};

TEST_F(KTNSJSONTest, ReadsLeniently) {
    const QString noComma = u"KTLibrary: JSON array values were not followed by a , character"_s;
    const QString unrecognised = u"KTLibrary: unrecognised JSON string"_s;
    // The rules behind the cases: the first value counts and what follows it is ignored, null is
    // dropped from lists and dictionaries, and single quotes are as good as double ones. A comma
    // may end a list, so "[1,2," is read, while "[1,2" is refused. A failure passes outwards,
    // which is why the nested list logs the same line twice.
    const struct {
        const char *text;
        const char *result;
        QStringList log;
    } cases[] = {
        {"", "nothing", {}},
        {" \n", "nothing", {unrecognised}},
        {"TRUE", "1", {}},
        {"1 2", "1", {}},
        {"-1.5e3x", "-1500", {}},
        {"[1,null,2]", "[1,2]", {}},
        {"[1,2,]", "[1,2]", {}},
        {"[,1]", "[1]", {unrecognised}},
        {"[1 2]", "nothing", {noComma}},
        {"[[1 2],3]", "nothing", {noComma, noComma}},
        {"{'a':null,'b':1}", "{\"b\":1}", {}},
        {"{1:2}", "{}", {}},
        {"{'a' 1}", "nothing", {u"KTLibrary: JSON dictionary key was not followed by a : character"_s}},
        {"{'a':1 'b':2}", "nothing",
            {u"KTLibrary: JSON dictionary key-value pair was not followed by a , character"_s}},
        {"[1,2,", "[1,2]", {}},
        {"[1,2", "nothing", {noComma}},
        {"{", "{}", {}},
        {"'it''s'", "\"it\"", {}},
        {"'a\"b'", "\"a\\\"b\"", {}},
        {"\"\"", "\"\"", {}},
        {"\"\\u00e9\\ud83d\\ude00\\\\u0041\\u12\"", "\"é😀\\\\u0041\\\\u12\"", {}},
        {"\"cut off", "\"cut off\"", {}},
        {"-", "nothing", {u"KTLibrary: JSON did not contain a number"_s}},
    };
    for (const auto &test : cases) {
        // Lines of the case before would spoil the comparison.
        log.clear();
        EXPECT_EQ(again(test.text), QString::fromUtf8(test.result)) << test.text;
        EXPECT_EQ(log, test.log) << test.text;
    }
}

TEST_F(KTNSJSONTest, ReadsOneKindFromAText) {
    // Begins with a list and goes on after it, so it serves both as good input for the list
    // function and as the wrong kind for the others.
    const QString list = u"[1,{'class':'Pair','first':1}] rest"_s;
    EXPECT_EQ(
        KTNSJSON::JSONForObject(KT_arrayWithJSONString(list)), u"[1,{\"class\":\"Pair\",\"first\":1}]"_s);
    EXPECT_EQ(KT_dictionaryWithJSONString(u"{'a':'b'}"_s).toMap().value(u"a"_s), u"b"_s);
    EXPECT_EQ(KT_stringWithJSONString(u"'a\\n'"_s), u"a\n"_s);
    EXPECT_EQ(KT_numberWithJSONString(u" 1.5e1"_s), 15.0);
    log.clear();
    EXPECT_FALSE(KT_dictionaryWithJSONString(list).isValid());
    EXPECT_FALSE(KT_arrayWithJSONString({}).isValid());
    EXPECT_TRUE(KT_stringWithJSONString(list).isNull());
    EXPECT_FALSE(KT_numberWithJSONString(list).isValid());
    // Four calls of the wrong kind, each with one line in the log.
    EXPECT_EQ(log.size(), 4);
}

TEST_F(KTNSJSONTest, BuildsOnlyRegisteredClasses) {
    const auto pair = make<Pair>();
    pair->first = QVariant::fromValue(Date::since1970(1.5));
    // The length is given because the data contains a zero byte, at which a plain C string would
    // end. The date above is in seconds, so 1.5 becomes 1500 milliseconds.
    pair->second = QVariantList{QByteArray("\0\xff", 2), QVariant::fromValue(Url::fromString(u"a:b%7E"_s))};
    const QString text = KTNSJSON::JSONForObject(variantOf(pair));
    EXPECT_EQ(text,
        u"{\"class\":\"Pair\",\"first\":{\"class\":\"NSDate\",\"msSince1970\":1500},\"second\":["
        "{\"class\":\"NSData\",\"data\":\"AP8=\"},{\"class\":\"NSURL\",\"string\":\"a:b%7E\"}]}"_s);
    const auto read = objectOf<Pair>(KTNSJSON::objectWithJSONString(text));
    ASSERT_TRUE(read);
    EXPECT_TRUE(valuesEqual(read->first, pair->first));
    EXPECT_TRUE(valuesEqual(read->second, pair->second));
    // Without a manager everything stays a dictionary.
    EXPECT_TRUE(isMap(KTNSJSON::objectWithJSONString(text, nullptr)));

    // Known to the general registry but not registered for JSON. The text must not be able to call
    // up such a class, so it stays a dictionary.
    ClassRegistry::shared().add(u"Secret"_s, [] { return make<Pair>(); });
    EXPECT_EQ(again("{'class':'Secret','first':1}"), u"{\"class\":\"Secret\",\"first\":1}"_s);
    // Needs this-> because the local variable read hides the function.
    EXPECT_FALSE(this->read("{'class':'Pair'}").isValid());
    // A missing time counts as 0, whereas a time of the wrong type, as below, gives no date at
    // all.
    EXPECT_TRUE(valuesEqual(this->read("{'class':'NSDate'}"), QVariant::fromValue(Date::since1970(0))));
    log.clear();
    EXPECT_EQ(again("[{'class':'NSDate','msSince1970':'x'},{'class':'NSData','data':1},{'class':'NSURL','"
                    "string':1}]"),
        u"[]"_s);
    // Each refused element is left out of the list and logs its own line, in the order of the
    // text.
    EXPECT_EQ(log,
        QStringList({u"KTLibrary: JSON does not represent a date"_s,
            u"KTLibrary: JSON does not represent data"_s, u"KTLibrary: JSON does not represent a URL"_s}));
}

TEST_F(KTNSJSONTest, LeavesOutWhatHasNoForm) {
    const QVariantMap map{{u"a"_s, std::nan("")}, {u"b"_s, variantOf(make<Object>())},
        {u"c"_s, QVariantList{HUGE_VAL, 1, QVariant()}}, {u"d"_s, nullValue()}};
    EXPECT_EQ(KTNSJSON::JSONForObject(map), u"{\"c\":[1],\"d\":null}"_s);
    // One line each for the NaN, the plain object, the infinity and the invalid value. The null
    // value has a form and is written.
    EXPECT_EQ(log.size(), 4);
    EXPECT_TRUE(KTNSJSON::JSONForObject(variantOf(make<Object>())).isNull());
}

TEST_F(KTNSJSONTest, EndsAtTooManyLevels) {
    // Half a million levels must be refused before the stack runs out, while 500 levels, as below,
    // have to remain readable.
    for (const char *bracket : {"[", "{'a':"})
        EXPECT_FALSE(read(QByteArray(bracket).repeated(500000).constData()).isValid());
    EXPECT_TRUE(read((QByteArray("[").repeated(500) + QByteArray("]").repeated(500)).constData()).isValid());
}

TEST_F(KTNSJSONTest, DelimitersOfEveryKindComeBack) {
    // Includes pairs whose two sides are equal and one whose sides belong to different kinds.
    for (const char *delimiters : {"\"\"", "''", "[]", "||", "()", "\"]"}) {
        const QChar left = QLatin1Char(delimiters[0]);
        const QChar right = QLatin1Char(delimiters[1]);
        for (const char *text : {"", "a]b", "[|'\"/\\", "\\n", "ends with \\", "\n\t\b\f\r", "()"}) {
            const QString written =
                KT_stringByAddingBackslashEscapesAndLeftDelimiter(QString::fromUtf8(text), left, right);
            // The blank before the string has to be skipped, and finding "rest" afterwards proves
            // that scanning stopped right behind the closing delimiter.
            Scanner scanner(u' ' + written + u" rest"_s);
            QString scanned;
            ASSERT_TRUE(KT_scanString(scanner, &scanned, left, right));
            EXPECT_EQ(scanned, written);
            EXPECT_EQ(KT_stringByReplacingBackslashEscapesAndDelimiters(scanned), QString::fromUtf8(text));
            EXPECT_TRUE(scanner.scanString(u"rest"));
        }
    }
    // The inner bracket would end the string too early, so it gets a backslash.
    EXPECT_EQ(KT_stringByAddingBackslashEscapesAndLeftDelimiter(u"a]b"_s, u'[', u']'), u"[a\\]b]"_s);
    Scanner scanner(u"  text"_s);
    QString scanned;
    EXPECT_FALSE(KT_scanString(scanner, &scanned, u'|'));
    EXPECT_FALSE(KT_scanString(scanner, &scanned));
    // After a failure the scanner stands where it was, even before the blanks, so that a caller
    // can try something else.
    EXPECT_EQ(scanner.location(), 0);
}

/// A document of up to `depth` levels; integers are such that a real holds them.
QVariant randomValue(std::mt19937 &random, int depth) {
    const auto text = [&] {
        static const QString characters = u"ab\\\"'/[]{}:,u0041 \n\t\b\x01é漢\u2028😀"_s;
        QString text;
        for (int i = int(random() % 12); i > 0; --i)
            text += characters[qsizetype(random() % quint64(characters.size()))];
        // Characters are drawn as single UTF-16 units, which can tear the emoji in two. Going
        // through UTF-8 replaces such halves, which could not come back unchanged.
        return QString::fromUtf8(text.toUtf8());
    };
    // At depth 0 only the six simple kinds remain, and that ends the recursion.
    switch (random() % (depth > 0 ? 8 : 6)) {
    case 0:
        // The difference of two 32-bit numbers fits a double exactly, and the exponent then shifts
        // it by -100 to 99 powers of two.
        return std::ldexp(double(qint64(random()) - qint64(random())), int(random() % 200) - 100);
    case 1:
        return double(random() % 1000) / 100;
    case 2:
        return qint64(random()) - 2147483648;
    case 3:
        // Eighths of a second are whole milliseconds, 125 for each, so nothing is lost in
        // msSince1970.
        return QVariant::fromValue(Date::since1970(double(random()) / 8));
    case 4:
        return QByteArray(qsizetype(random() % 5), char(random()));
    case 5:
        return text();
    case 6: {
        QVariantList list;
        for (int i = int(random() % 6); i > 0; --i)
            list.append(randomValue(random, depth - 1));
        return list;
    }
    default: {
        QVariantMap map;
        // Up to five entries. Equal keys overwrite each other, so there may be fewer.
        for (int i = int(random() % 6); i > 0; --i)
            map.insert(text(), randomValue(random, depth - 1));
        return map;
    }
    }
}

TEST_F(KTNSJSONTest, RandomDocumentsComeBackAndOthersReadThem) {
    // The fixed seed gives the same documents in every run, so a failure can be repeated.
    std::mt19937 random(7);
    QByteArray lines;
    for (int i = 0; i < 20000; ++i) {
        const QString text = KTNSJSON::JSONForObject(randomValue(random, 4));
        const QVariant value = KTNSJSON::objectWithJSONString(text);
        // Compares texts and not values: what was read must be written exactly as before.
        ASSERT_EQ(KTNSJSON::JSONForObject(value), text);
        if (i < 2000)
            lines += text.toUtf8() + '\0';
    }
    // Python writes it anew, with its own escapes, and both mean the same.
    const QList<QByteArray> rewritten =
        runPython("import json, sys\n"
                  "for line in sys.stdin.buffer.read().decode().split('\\0')[:-1]:\n"
                  "    print(json.dumps(json.loads(line, strict=False)))\n",
            lines)
            .split('\n');
    // Both lists end with an empty piece after the last separator. Python writes line breaks
    // within strings as escapes, so each document stays on one line and the sizes agree.
    const QList<QByteArray> written = lines.split('\0');
    ASSERT_EQ(rewritten.size(), written.size());
    for (qsizetype i = 0; i < written.size(); ++i)
        ASSERT_TRUE(valuesEqual(read(rewritten[i].constData()), read(written[i].constData())))
            << rewritten[i].constData();
}

TEST_F(KTNSJSONTest, SurvivesMutatedText) {
    std::mt19937 random(3);
    for (int i = 0; i < 20; ++i) {
        // The result is not looked at. What counts is that reading ends without a crash, whatever
        // the damage.
        forEachMutation(KTNSJSON::JSONForObject(randomValue(random, 5)).toUtf8(), 1000,
            [&](const QByteArray &text) { read(text.constData()); });
    }
}

} // namespace
