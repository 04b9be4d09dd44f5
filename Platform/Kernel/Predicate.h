#pragma once

#include "Platform/Kernel/Values.h"

#include <QList>

#include <memory>

enum TextComparisonOption : unsigned {
    IgnoreCase = 1,
    IgnoreDiacritics = 2,
};

/// A text as comparisons with these options see it: equal texts give equal results.
QString foldedText(const QString &text, unsigned options);

/// One side of a comparison: a constant, a value found by its key path, or the object itself.
class Expression {
public:
    enum class Kind { Constant, KeyPath, Self, Count };

    static Expression constant(const QVariant &value) { return {Kind::Constant, value, {}}; }
    /// Keys joined by ".", looked up in maps, objects and the parts of an address ("url.path").
    static Expression keyPath(const QString &keyPath) { return {Kind::KeyPath, {}, keyPath}; }
    static Expression self() { return {Kind::Self, {}, {}}; }
    /// How many elements the collection at the key path has.
    static Expression count(const QString &keyPath) { return {Kind::Count, {}, keyPath}; }

    Kind kind() const { return m_kind; }
    const QVariant &constantValue() const { return m_value; }
    const QString &keyPath() const { return m_keyPath; }
    QVariant evaluate(const QVariant &subject) const;

private:
    Expression(Kind kind, const QVariant &value, const QString &keyPath)
        : m_kind(kind)
        , m_value(value)
        , m_keyPath(keyPath) {}

    Kind m_kind;
    QVariant m_value;
    QString m_keyPath;
};

/// A condition on a map or object, as a tree that others can read: a store may turn it into a query of its
/// own.
class Predicate {
public:
    enum class Kind { Constant, Comparison, And, Or, Not };
    enum class Operator {
        Equal,
        NotEqual,
        Less,
        LessOrEqual,
        Greater,
        GreaterOrEqual,
        BeginsWith,
        EndsWith,
        /// A text that holds the other, or a collection that has the element.
        Contains,
        /// With "*" for any characters and "?" for one.
        Like,
        /// Contains with its sides exchanged.
        In,
    };

    /// Holds for everything, or for nothing.
    Predicate(bool value = true);
    static Predicate comparison(
        const Expression &left, Operator comparison, const Expression &right, unsigned options = 0);
    static Predicate comparison(
        const QString &keyPath, Operator comparison, const QVariant &value, unsigned options = 0) {
        return Predicate::comparison(
            Expression::keyPath(keyPath), comparison, Expression::constant(value), options);
    }
    friend Predicate operator&&(const Predicate &left, const Predicate &right) {
        return compound(Kind::And, {left, right});
    }
    friend Predicate operator||(const Predicate &left, const Predicate &right) {
        return compound(Kind::Or, {left, right});
    }
    Predicate operator!() const { return compound(Kind::Not, {*this}); }

    bool evaluate(const QVariant &subject) const;

    Kind kind() const;
    /// The parts of And, Or and Not.
    const QList<Predicate> &subpredicates() const;
    // Of a comparison only.
    const Expression &left() const;
    const Expression &right() const;
    Operator comparisonOperator() const;
    unsigned options() const;

private:
    struct Node;
    static Predicate compound(Kind kind, const QList<Predicate> &parts);
    explicit Predicate(std::shared_ptr<const Node> node)
        : m_node(std::move(node)) {}

    std::shared_ptr<const Node> m_node;
};
