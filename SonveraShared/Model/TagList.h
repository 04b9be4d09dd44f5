#pragma once

#include "Platform/Kernel/Object.h"

#include <QStringList>

#include <functional>
#include <memory>
#include <optional>
#include <vector>

/// The tags that the user has, kept among the settings, and the forms in which tags are written. Any thread
/// may read; the main thread changes them.
class TagList : public Object {
public:
    using Pointer = std::shared_ptr<TagList>;
    using Block = std::function<void(const TagList &)>;

    static const Pointer &sharedList();
    /// Observable key, for every change of the tags.
    static const QString countKey;

    QStringList tags() const;
    /// Doesn't call the observing blocks.
    void setTags(const QStringList &tags);
    qint64 count() const { return tags().size(); }
    // Add and remove tags; blocks are called when that changes anything.
    void persistTagsToAllTags(const QStringList &tags);
    void persistTagsInStringToAllTags(const QString &string);
    void removeTagsFromAllTags(const QStringList &tags);
    /// Answers what removes it.
    quint64 addObservingBlock(const Block &block);
    void removeObservingBlock(quint64 block);

    /// A memo's tags: each between double quotes, with escapes, joined by ", ".
    static QString stringFromTags(const QStringList &tags);
    /// Nothing for a string that isn't one of those.
    static std::optional<QStringList> tagsFromString(const QString &string);
    /// For the user.
    static QString descriptionForStringWithTags(const QString &string);
    /// Whole tags, in any case and with or without accents.
    static bool stringContainsTag(const QString &string, const QString &tag);
    static bool stringContainsTags(const QString &string, const QStringList &tags);

    // In the search field a tag stands between square brackets.
    static QString searchStringForTag(const QString &tag);
    struct Search {
        QString text;
        QStringList tags;
    };
    static Search scannString(const QString &string);

private:
    void change(const std::function<void(QStringList &)> &edit);

    // Guarded by the monitor, which is never held while blocks are called.
    std::vector<std::pair<quint64, Block>> m_blocks;
    quint64 m_lastBlock = 0;
};
