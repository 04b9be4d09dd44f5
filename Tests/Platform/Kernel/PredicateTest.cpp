#include "Platform/Kernel/Predicate.h"

#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

#include <gtest/gtest.h>

namespace {
using Operator = Predicate::Operator;

class Memo : public Object {
public:
    QVariant valueForKey(const QString &key) const override {
        return key == u"title" ? QVariant(u"Élan"_s) : Object::valueForKey(key);
    }
};

bool holds(const QVariant &left, Operator comparison, const QVariant &right, unsigned options = 0) {
    return Predicate::comparison(Expression::self(), comparison, Expression::constant(right), options)
        .evaluate(left);
}
} // namespace

TEST(Predicate, ComparesValues) {
    const QString text = u"Ein Café.m4a"_s;
    EXPECT_TRUE(holds(text, Operator::Contains, u"cafe"_s, IgnoreCase | IgnoreDiacritics));
    EXPECT_FALSE(holds(text, Operator::Contains, u"cafe"_s, IgnoreCase));
    EXPECT_TRUE(holds(text, Operator::Contains, u"Cafe\u0301"_s, IgnoreCase));
    EXPECT_TRUE(holds(text, Operator::Like, u"*caf?.M4A"_s, IgnoreCase));
    EXPECT_FALSE(holds(text, Operator::Like, u"*caf?"_s, IgnoreCase));
    EXPECT_FALSE(holds(QString(5000, u'a'), Operator::Like, u"*a*a*a*a*a*a*a*a*b"_s));
    EXPECT_TRUE(holds(2, Operator::Less, 2.5));
    EXPECT_FALSE(holds(2, Operator::Less, u"3"_s));
    EXPECT_FALSE(holds(QVariant(), Operator::Greater, 1));
    EXPECT_TRUE(holds(u"b"_s, Operator::In, QStringList{u"a"_s, u"b"_s}));
}

TEST(Predicate, FindsKeysInMapsObjectsAndAddresses) {
    const QVariantMap item{{u"url"_s, QVariant::fromValue(Url::fromFilePath(u"/a/b/c"_s, false))},
        {u"memo"_s, variantOf(make<Memo>())}, {u"dotted.key"_s, 1}};
    const Predicate inside = Predicate::comparison(u"url.path"_s, Operator::BeginsWith, u"/a/"_s) &&
                             Predicate::comparison(Expression::count(u"url.pathComponents"_s),
                                 Operator::Equal, Expression::constant(4));
    EXPECT_TRUE(inside.evaluate(item));
    EXPECT_FALSE((!inside).evaluate(item));
    EXPECT_TRUE((!inside || Predicate::comparison(
                                u"memo.title"_s, Operator::Equal, u"elan"_s, IgnoreCase | IgnoreDiacritics))
                    .evaluate(item));
    EXPECT_TRUE(Predicate::comparison(u"dotted.key"_s, Operator::Equal, 1).evaluate(item));
    EXPECT_FALSE(inside.evaluate(QVariantMap()));
}
