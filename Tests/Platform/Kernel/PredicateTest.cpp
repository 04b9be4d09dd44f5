#include "Platform/Kernel/Predicate.h"

#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

#include <gtest/gtest.h>

namespace {
using Operator = Predicate::Operator;

class Memo : public Object {
public:
    QVariant valueForKey(const QString &key) const override {
        return key == u"title" ? QVariant(QStringLiteral("Élan")) : Object::valueForKey(key);
    }
};

bool holds(const QVariant &left, Operator comparison, const QVariant &right, unsigned options = 0) {
    return Predicate::comparison(Expression::self(), comparison, Expression::constant(right), options)
        .evaluate(left);
}
} // namespace

TEST(Predicate, ComparesValues) {
    const QString text = QStringLiteral("Ein Café.m4a");
    EXPECT_TRUE(holds(text, Operator::Contains, QStringLiteral("cafe"), IgnoreCase | IgnoreDiacritics));
    EXPECT_FALSE(holds(text, Operator::Contains, QStringLiteral("cafe"), IgnoreCase));
    EXPECT_TRUE(holds(text, Operator::Contains, QStringLiteral("Cafe\u0301"), IgnoreCase));
    EXPECT_TRUE(holds(text, Operator::Like, QStringLiteral("*caf?.M4A"), IgnoreCase));
    EXPECT_FALSE(holds(text, Operator::Like, QStringLiteral("*caf?"), IgnoreCase));
    EXPECT_FALSE(holds(QString(5000, u'a'), Operator::Like, QStringLiteral("*a*a*a*a*a*a*a*a*b")));
    EXPECT_TRUE(holds(2, Operator::Less, 2.5));
    EXPECT_FALSE(holds(2, Operator::Less, QStringLiteral("3")));
    EXPECT_FALSE(holds(QVariant(), Operator::Greater, 1));
    EXPECT_TRUE(
        holds(QStringLiteral("b"), Operator::In, QStringList{QStringLiteral("a"), QStringLiteral("b")}));
}

TEST(Predicate, FindsKeysInMapsObjectsAndAddresses) {
    const QVariantMap item{
        {QStringLiteral("url"), QVariant::fromValue(Url::fromFilePath(QStringLiteral("/a/b/c"), false))},
        {QStringLiteral("memo"), variantOf(make<Memo>())}, {QStringLiteral("dotted.key"), 1}};
    const Predicate inside =
        Predicate::comparison(QStringLiteral("url.path"), Operator::BeginsWith, QStringLiteral("/a/")) &&
        Predicate::comparison(Expression::count(QStringLiteral("url.pathComponents")), Operator::Equal,
            Expression::constant(4));
    EXPECT_TRUE(inside.evaluate(item));
    EXPECT_FALSE((!inside).evaluate(item));
    EXPECT_TRUE((!inside || Predicate::comparison(QStringLiteral("memo.title"), Operator::Equal,
                                QStringLiteral("elan"), IgnoreCase | IgnoreDiacritics))
                    .evaluate(item));
    EXPECT_TRUE(Predicate::comparison(QStringLiteral("dotted.key"), Operator::Equal, 1).evaluate(item));
    EXPECT_FALSE(inside.evaluate(QVariantMap()));
}
