#include "Platform/Kernel/Predicate.h"

#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

namespace {
QVariant partOfUrl(const Url &url, const QString &key) {
    const auto present = [](const QString &part) { return part.isNull() ? QVariant() : QVariant(part); };
    if (key == u"path")
        return present(url.path());
    if (key == u"pathComponents")
        return url.pathComponents();
    if (key == u"lastPathComponent")
        return present(url.lastPathComponent());
    if (key == u"pathExtension")
        return present(url.pathExtension());
    if (key == u"absoluteString")
        return present(url.toString());
    if (key == u"scheme")
        return present(url.scheme());
    if (key == u"host")
        return present(url.host());
    return {};
}

QVariant valueOf(const QVariant &subject, const QString &key) {
    if (isMap(subject))
        return subject.toMap().value(key);
    if (subject.metaType() == QMetaType::fromType<Url>())
        return partOfUrl(subject.value<Url>(), key);
    if (const ObjectPointer object = objectOf(subject))
        return object->valueForKey(key);
    return {};
}

QVariant valueAt(QVariant subject, const QString &keyPath) {
    // A key may hold a "." itself.
    if (isMap(subject))
        if (const QVariantMap map = subject.toMap(); map.contains(keyPath))
            return map.value(keyPath);
    for (const QString &key : keyPath.split(u'.'))
        subject = valueOf(subject, key);
    return subject;
}

bool isLike(QStringView text, QStringView pattern) {
    // Goes back to the last "*" only, so that no pattern takes exponential time.
    qsizetype place = 0, next = 0, star = -1, resume = 0;
    while (place < text.size()) {
        if (next < pattern.size() && pattern[next] == u'*') {
            star = next++;
            resume = place;
        } else if (next < pattern.size() && (pattern[next] == u'?' || pattern[next] == text[place])) {
            ++next;
            ++place;
        } else if (star >= 0) {
            next = star + 1;
            place = ++resume;
        } else {
            return false;
        }
    }
    while (next < pattern.size() && pattern[next] == u'*')
        ++next;
    return next == pattern.size();
}

QVariant folded(const QVariant &value, unsigned options) {
    return options && isText(value) ? QVariant(foldedText(value.toString(), options)) : value;
}

bool contains(const QVariant &whole, const QVariant &part, unsigned options) {
    if (isList(whole)) {
        const QVariantList elements = whole.toList();
        return std::any_of(elements.begin(), elements.end(),
            [&](const QVariant &element) { return valuesEqual(folded(element, options), part); });
    }
    return isText(whole) && isText(part) && whole.toString().contains(part.toString());
}

bool holds(Predicate::Operator comparison, const QVariant &left, const QVariant &right, unsigned options) {
    using Operator = Predicate::Operator;
    const bool areTexts = isText(left) && isText(right);
    // Only values of one kind have an order.
    const auto ordered = [&] {
        return areTexts || (isNumber(left) && isNumber(right)) || (isDate(left) && isDate(right));
    };
    switch (comparison) {
    case Operator::Equal:
        return valuesEqual(left, right);
    case Operator::NotEqual:
        return !valuesEqual(left, right);
    case Operator::Less:
        return ordered() && compareValues(left, right) < 0;
    case Operator::LessOrEqual:
        return ordered() && compareValues(left, right) <= 0;
    case Operator::Greater:
        return ordered() && compareValues(left, right) > 0;
    case Operator::GreaterOrEqual:
        return ordered() && compareValues(left, right) >= 0;
    case Operator::BeginsWith:
        return areTexts && left.toString().startsWith(right.toString());
    case Operator::EndsWith:
        return areTexts && left.toString().endsWith(right.toString());
    case Operator::Contains:
        return contains(left, right, options);
    case Operator::Like:
        return areTexts && isLike(left.toString(), right.toString());
    case Operator::In:
        return contains(right, left, options);
    }
    return false;
}
} // namespace

QString foldedText(const QString &text, unsigned options) {
    QString result = options & IgnoreCase ? text.toCaseFolded() : text;
    if (!(options & IgnoreDiacritics))
        return result.normalized(QString::NormalizationForm_C);
    result = result.normalized(QString::NormalizationForm_D);
    result.removeIf([](QChar character) { return character.category() == QChar::Mark_NonSpacing; });
    return result;
}

QVariant Expression::evaluate(const QVariant &subject) const {
    switch (m_kind) {
    case Kind::Constant:
        return m_value;
    case Kind::KeyPath:
        return valueAt(subject, m_keyPath);
    case Kind::Self:
        return subject;
    case Kind::Count: {
        const QVariant value = valueAt(subject, m_keyPath);
        return isList(value) ? value.toList().size() : isMap(value) ? value.toMap().size() : qsizetype(0);
    }
    }
    return {};
}

struct Predicate::Node {
    Kind kind;
    bool value = true;
    QList<Predicate> parts = {};
    Expression left = Expression::self();
    Expression right = Expression::self();
    Operator comparison = Operator::Equal;
    unsigned options = 0;
};

Predicate::Predicate(bool value)
    : m_node(std::make_shared<Node>(Node{Kind::Constant, value})) {}

Predicate Predicate::comparison(
    const Expression &left, Operator comparison, const Expression &right, unsigned options) {
    return Predicate(
        std::make_shared<const Node>(Node{Kind::Comparison, true, {}, left, right, comparison, options}));
}

Predicate Predicate::compound(Kind kind, const QList<Predicate> &parts) {
    return Predicate(std::make_shared<const Node>(Node{kind, true, parts}));
}

bool Predicate::evaluate(const QVariant &subject) const {
    const auto holdsPart = [&](const Predicate &part) { return part.evaluate(subject); };
    const QList<Predicate> &parts = m_node->parts;
    switch (m_node->kind) {
    case Kind::Constant:
        return m_node->value;
    case Kind::And:
        return std::all_of(parts.begin(), parts.end(), holdsPart);
    case Kind::Or:
        return std::any_of(parts.begin(), parts.end(), holdsPart);
    case Kind::Not:
        return !holdsPart(parts.first());
    case Kind::Comparison:
        return holds(m_node->comparison, folded(m_node->left.evaluate(subject), m_node->options),
            folded(m_node->right.evaluate(subject), m_node->options), m_node->options);
    }
    return false;
}

Predicate::Kind Predicate::kind() const {
    return m_node->kind;
}
const QList<Predicate> &Predicate::subpredicates() const {
    return m_node->parts;
}
const Expression &Predicate::left() const {
    return m_node->left;
}
const Expression &Predicate::right() const {
    return m_node->right;
}
Predicate::Operator Predicate::comparisonOperator() const {
    return m_node->comparison;
}
unsigned Predicate::options() const {
    return m_node->options;
}
