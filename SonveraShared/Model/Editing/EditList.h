#pragma once

#include "SonveraShared/Audio/SoundPart.h"

#include <QList>

#include <functional>

/// What a memo plays that isn't one whole file: parts of files, one after the other. Places in it count
/// seconds of the memo. A value.
///
/// Parts of the memo's own file don't name it, so that they stay right whatever becomes of its name.
class EditList {
public:
    EditList() = default;
    EditList(std::initializer_list<SoundPart> parts)
        : m_parts(parts) {}
    explicit EditList(const QList<SoundPart> &parts)
        : m_parts(parts) {}

    /// As memos' files, the database and the trash keep it: every part names its file. Nothing for something
    /// else, or where one entry is wrong.
    static std::optional<EditList> fromStored(const QVariant &stored);
    QVariantList toStored(const Url &ownFile) const;
    /// The same for a memo whose own file has that name.
    EditList forFileNamed(const QString &name) const;

    bool operator==(const EditList &other) const { return m_parts == other.m_parts; }
    bool isEmpty() const { return m_parts.isEmpty(); }
    qsizetype size() const { return m_parts.size(); }
    const SoundPart &operator[](qsizetype index) const { return m_parts[index]; }
    auto begin() const { return m_parts.cbegin(); }
    auto end() const { return m_parts.cend(); }
    /// All with their files.
    QList<SoundPart> parts(const Url &ownFile) const;

    /// Parts of which nobody knows yet how long they are count nothing.
    double duration() const { return startOf(size()); }
    double startOf(qsizetype index) const;
    /// The last one behind the end, -1 without parts.
    qsizetype partAt(double position) const;

    void setPart(qsizetype index, const SoundPart &part) { m_parts[index] = part; }
    void removeIf(const std::function<bool(const SoundPart &)> &isUnwanted) { m_parts.removeIf(isUnwanted); }
    /// Splits what plays there. Answers the new part's index. The rate is that of the files.
    qsizetype insert(double position, const SoundPart &part, double sampleRate);
    /// What was split for it goes on as one.
    void remove(qsizetype index);
    /// How long the memo's own file was when the list was read from the memo; 0 for others. Tells what has
    /// been added to the file since.
    double ownFileDuration() const { return m_ownFileDuration; }
    void setOwnFileDuration(double duration) { m_ownFileDuration = duration; }
    /// The memo's own file has got longer. What is new plays where its sound ended before, or last where that
    /// end has gone. Answers from when.
    double growOwnFile(double formerDuration, double duration);
    /// Takes so many seconds from what follows the part. Answers the files of parts that are gone.
    QList<Url> overwrite(qsizetype index, double length, double sampleRate);

private:
    QList<SoundPart> m_parts;
    double m_ownFileDuration = 0;
};
