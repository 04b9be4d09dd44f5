#pragma once

#include <QByteArray>
#include <QList>
#include <QMap>
#include <QString>

#include <memory>

/// Keeps passwords and keys, each found by its attributes. May be used from any thread.
///
/// "Unreachable" also stands for a store that the user didn't unlock; it says nothing about the item. A call
/// may take as long as the user needs for the unlocking.
class Secrets {
public:
    enum class Result {
        Done,
        NotFound,
        /// From find(): what is open has no such item, but not all is open, or there is no keyring at all. A
        /// new secret may be stored then. Who kept one takes it for unreachable: nothing may be deleted or
        /// replaced because it is missing.
        NotInSight,
        Exists,
        Unreachable,
    };
    using Attributes = QMap<QString, QString>;
    struct Item {
        Attributes attributes;
        QByteArray secret;
    };

    /// While one exists, calls from its thread never ask the user to unlock anything.
    class WithoutQuestions {
    public:
        WithoutQuestions() { ++count; }
        ~WithoutQuestions() { --count; }
        WithoutQuestions(const WithoutQuestions &) = delete;
        WithoutQuestions &operator=(const WithoutQuestions &) = delete;
        static bool apply() { return count > 0; }

    private:
        static thread_local int count;
    };

    /// The Secret Service, or an encrypted file where no session bus runs. Chosen at first use, and kept.
    static Secrets &shared();
    virtual ~Secrets() = default;

    /// Fails with Exists when an item has just these attributes.
    virtual Result add(const Attributes &attributes, const QByteArray &secret, const QString &label) = 0;
    /// Items that have at least these attributes.
    virtual Result find(const Attributes &attributes, QList<Item> *items) = 0;
    /// Changes the secret of the one item that has at least these attributes, and those of its attributes
    /// that are named in `changed`.
    virtual Result update(
        const Attributes &attributes, const QByteArray &secret, const Attributes &changed = {}) = 0;
    /// The same, or adds the item where there is none.
    Result put(const Attributes &attributes, const QByteArray &secret, const QString &label,
        const Attributes &changed = {});
    /// Removes every item that has at least these attributes.
    virtual Result remove(const Attributes &attributes) = 0;
};
