#pragma once

#include <QStringList>
#include <QVariantMap>

/// One value of an observation, and how it becomes numbers from -1 to 1 and back.
struct ObservationField {
    enum class Kind {
        Boolean,
        /// From 0 to 1.
        Share,
        /// From 0 to a limit, above which all is the same.
        Real,
        Integer,
        /// One of several; each has a number of its own that is 1 or -1.
        Choice,
    };
    const char *name;
    Kind kind;
    double limit = 1;
    /// Of a choice, by value. Empty for a value that no number stands for.
    QStringList choices = {};
    /// Choices before this one are read, but not written.
    qsizetype firstWritten = 0;

    QString key() const { return QString::fromLatin1(name); }
    QVariant defaultValue() const;
    void addNormalized(const QVariant &value, QVariantMap &to) const;
    /// Invalid when there is none.
    QVariant fromNormalized(const QVariantMap &values) const;
    QVariant random() const;

private:
    QString normalizedKey() const;
};

const QList<ObservationField> &observationContextFields();
const QList<ObservationField> &observationResultFields();
