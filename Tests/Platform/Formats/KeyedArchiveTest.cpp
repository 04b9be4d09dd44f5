#include "Platform/Formats/KeyedArchive.h"

#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Url.h"
#include "Platform/Kernel/Values.h"
#include "Tests/Support/Mutations.h"
#include "Tests/Support/Python.h"

namespace {

/// A node of a graph, with a field of its own name in the format's reserved space.
class Node : public Object, public Archivable {
public:
    QString archivedClassName() const override { return u"Node"_s; }
    void encodeWith(ArchiveEncoder &encoder) const override {
        encoder.encode(name, u"$class"_s);
        encoder.encode(weight, u"weight"_s);
        encoder.encode(variantOf(next), u"next"_s);
        // Made just for the archive: its address may be used again at once.
        encoder.encode(
            QVariantList{variantOf(made(name + u'1')), variantOf(made(name + u'2'))}, u"passing"_s);
    }
    bool initWith(ArchiveDecoder &decoder) override {
        name = decoder.decode(u"$class"_s).toString();
        weight = decoder.decode(u"weight"_s).toDouble();
        next = objectOf<Node>(decoder.decode(u"next"_s));
        for (const QVariant &node : decoder.decode(u"passing"_s).toList())
            passing.append(objectOf<Leaf>(node) ? objectOf<Leaf>(node)->name : QString());
        return name != u"refused"_s;
    }
    ObjectPointer replacement() override { return name == u"old"_s ? made(u"new"_s) : nullptr; }

    struct Leaf : Object, Archivable {
        QString archivedClassName() const override { return u"Leaf"_s; }
        void encodeWith(ArchiveEncoder &encoder) const override { encoder.encode(name, u"name"_s); }
        bool initWith(ArchiveDecoder &decoder) override {
            name = decoder.decode(u"name"_s).toString();
            return true;
        }
        QString name;
    };
    static std::shared_ptr<Leaf> made(const QString &name) {
        auto leaf = make<Leaf>();
        leaf->name = name;
        return leaf;
    }

    QString name;
    double weight = 0;
    std::shared_ptr<Node> next;
    QStringList passing;
};

class KeyedArchiveTest : public testing::Test {
protected:
    KeyedArchiveTest() {
        auto &registry = ClassRegistry::shared();
        registry.add(
            u"Node"_s, [] { return make<Node>(); }, Archivable::purpose);
        registry.add(
            u"Leaf"_s, [] { return make<Node::Leaf>(); }, Archivable::purpose);
    }

    static std::shared_ptr<Node> node(const QString &name, double weight) {
        auto node = make<Node>();
        node->name = name;
        node->weight = weight;
        return node;
    }

    const QStringList classes{u"Node"_s, u"Leaf"_s};
    Error error;
};

QVariantMap plainValues() {
    return {{u"text"_s, u"$null"_s}, {u"data"_s, QByteArray("\0x", 2)},
        {u"date"_s, QVariant::fromValue(Date(1.5))},
        {u"url"_s, QVariant::fromValue(Url::fromString(u"https://a/%7Eb?c"_s))}, {u"null"_s, nullValue()},
        {u"yes"_s, true}, {u"list"_s, QVariantList{1, 1.0, QVariantMap{{u"k"_s, QVariantList()}}}}};
}

TEST_F(KeyedArchiveTest, KeepsPlainValues) {
    const QByteArray data = KeyedArchive::archive(plainValues(), u"Array"_s, &error);
    const QVariantMap read = KeyedArchive::unarchive(data, {}, u"Array"_s, &error).toMap();
    EXPECT_FALSE(error);
    EXPECT_TRUE(valuesEqual(read, plainValues()));
    EXPECT_TRUE(isBoolean(read[u"yes"_s]));
    EXPECT_TRUE(isReal(read[u"list"_s].toList()[1]));
    EXPECT_FALSE(KeyedArchive::unarchive(data, {}, KeyedArchive::defaultRootKey, &error).isValid());
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::CoderValueNotFound));
}

TEST_F(KeyedArchiveTest, KeepsTheShapeOfAGraph) {
    const auto first = node(u"first"_s, 0.5);
    const auto second = node(u"second"_s, 2);
    first->next = second;
    second->next = first;
    const QByteArray data = KeyedArchive::archive(QVariantList{variantOf(first), variantOf(first)});
    first->next = nullptr;

    const QVariantList read =
        KeyedArchive::unarchive(data, classes, KeyedArchive::defaultRootKey, &error).toList();
    ASSERT_EQ(read.size(), 2) << error.localizedDescription().toStdString();
    const auto node = objectOf<Node>(read[0]);
    EXPECT_EQ(node, objectOf<Node>(read[1]));
    EXPECT_EQ(node->weight, 0.5);
    EXPECT_EQ(node->next->name, u"second"_s);
    EXPECT_EQ(node->next->next, node);
    EXPECT_EQ(node->next->passing, QStringList({u"second1"_s, u"second2"_s}));
    node->next = nullptr;
}

TEST_F(KeyedArchiveTest, BuildsOnlyAllowedClasses) {
    const QByteArray data = KeyedArchive::archive(variantOf(node(u"a"_s, 1)));
    for (const QStringList &allowed : {QStringList(), QStringList{u"Node"_s}}) {
        error = {};
        EXPECT_FALSE(KeyedArchive::unarchive(data, allowed, KeyedArchive::defaultRootKey, &error).isValid());
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::CoderReadCorrupt));
    }
    const auto replaced =
        KeyedArchive::unarchive(KeyedArchive::archive(variantOf(node(u"old"_s, 1))), classes);
    EXPECT_EQ(objectOf<Node::Leaf>(replaced)->name, u"new"_s);
    const QByteArray refused = KeyedArchive::archive(variantOf(node(u"refused"_s, 1)));
    error = {};
    EXPECT_FALSE(KeyedArchive::unarchive(refused, classes, KeyedArchive::defaultRootKey, &error).isValid());
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::CoderReadCorrupt));
    // An object without an archived form.
    EXPECT_TRUE(
        KeyedArchive::archive(variantOf(make<Object>()), KeyedArchive::defaultRootKey, &error).isEmpty());
}

TEST_F(KeyedArchiveTest, OthersFindTheRightReferences) {
    const auto shared = node(u"shared"_s, 0.5);
    const QByteArray data =
        KeyedArchive::archive(QVariantMap{{u"a"_s, variantOf(shared)}, {u"b"_s, variantOf(shared)}});
    runPython("import plistlib, sys\n"
              "archive = plistlib.loads(sys.stdin.buffer.read())\n"
              "objects = archive['$objects']\n"
              "at = lambda uid: objects[uid.data]\n"
              "assert archive['$version'] == 100000 and objects[0] == '$null'\n"
              "root = at(archive['$top']['root'])\n"
              "assert at(root['$class'])['$classes'] == ['NSDictionary', 'NSObject']\n"
              "assert [at(key) for key in root['NS.keys']] == ['a', 'b']\n"
              "assert root['NS.objects'][0] == root['NS.objects'][1]\n"
              "node = at(root['NS.objects'][0])\n"
              "assert at(node['$class'])['$classname'] == 'Node'\n"
              "assert at(node['$$class']) == 'shared' and node['weight'] == 0.5 and node['next'].data == 0\n",
        data);
}

// The mutable and older forms that other writers use, in both forms of property lists.
const QByteArray foreignArchive = R"(
import plistlib, sys, datetime
U = plistlib.UID
def kind(*names): return {'$classname': names[0], '$classes': list(names) + ['NSObject']}
objects = ['$null',
  {'$class': U(2), 'NS.keys': [U(3), U(4), U(5), U(6), U(7), U(8)],
   'NS.objects': [U(9), U(11), U(13), U(15), U(18), U(20)]},
  kind('NSMutableDictionary', 'NSDictionary'),
  'text', 'data', 'set', 'url', 'old', 'date',
  {'$class': U(10), 'NS.string': 'müde'}, kind('NSMutableString', 'NSString'),
  {'$class': U(12), 'NS.data': b'\x00\x01'}, kind('NSMutableData', 'NSData'),
  {'$class': U(14), 'NS.objects': [U(3), U(9)]}, kind('NSMutableSet', 'NSSet'),
  {'$class': U(16), 'NS.base': U(17), 'NS.relative': U(21)}, kind('SomeURL', 'NSURL'),
  {'$class': U(16), 'NS.base': U(0), 'NS.relative': U(22)},
  {'$class': U(19), 'NS.object.0': U(3), 'NS.object.1': U(23)}, kind('NSArray'),
  {'$class': U(24), 'NS.time': 0.25}, 'c?d', 'https://h/a/b', 5, kind('NSDate')]
archive = {'$version': 100000, '$archiver': 'NSKeyedArchiver', '$top': {'d': U(1)}, '$objects': objects}
)";

TEST_F(KeyedArchiveTest, ReadsArchivesOfOthers) {
    const QByteArray binary = runPython(
        foreignArchive + "sys.stdout.buffer.write(plistlib.dumps(archive, fmt=plistlib.FMT_BINARY))");
    const QByteArray xml =
        runPython(foreignArchive + "def plain(v):\n"
                                   "  if isinstance(v, U): return {'CF$UID': v.data}\n"
                                   "  if isinstance(v, list): return [plain(e) for e in v]\n"
                                   "  if isinstance(v, dict): return {k: plain(e) for k, e in v.items()}\n"
                                   "  return v\n"
                                   "sys.stdout.buffer.write(plistlib.dumps(plain(archive)))");
    const QVariantMap expected{{u"text"_s, u"müde"_s}, {u"data"_s, QByteArray("\0\1", 2)},
        {u"set"_s, QVariantList{u"text"_s, u"müde"_s}},
        {u"url"_s, QVariant::fromValue(Url::fromString(u"https://h/a/c?d"_s))},
        {u"old"_s, QVariantList{u"text"_s, 5}}, {u"date"_s, QVariant::fromValue(Date(0.25))}};
    for (const QByteArray &data : {binary, xml}) {
        const QVariant read = KeyedArchive::unarchive(data, {}, u"d"_s, &error);
        EXPECT_FALSE(error);
        EXPECT_TRUE(valuesEqual(read, expected));
    }
}

TEST_F(KeyedArchiveTest, SurvivesMutatedData) {
    const auto first = node(u"first"_s, 0.5);
    first->next = node(u"second"_s, 2);
    const QByteArray data =
        KeyedArchive::archive(QVariantList{variantOf(first), plainValues(), variantOf(first->next)});
    forEachMutation(
        data, 20000, [this](const QByteArray &damaged) { KeyedArchive::unarchive(damaged, classes); });
}

} // namespace
