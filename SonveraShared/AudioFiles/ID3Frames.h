#pragma once

#include <QByteArray>
#include <QList>

/// One piece of an ID3v2 tag, with the bytes it has in the file.
struct ID3Frame {
    /// "TIT2"; in tags of version 2 "TT2".
    QByteArray identifier;
    quint16 flags = 0;
    QByteArray content;
};

/// The frames of an ID3v2 tag, which are written back as they were, whatever they hold.
class ID3Frames {
public:
    /// Of a whole tag, told by its first ten bytes.
    static quint64 sizeOfTag(QByteArrayView header);
    /// `tag` is the whole tag, header included. False for one that can't be taken apart, which must stay.
    bool parse(const QByteArray &tag);
    /// With some room for other programs behind the frames.
    QByteArray toBytes() const;

    /// 2, 3 or 4.
    int version() const { return m_version; }
    const QList<ID3Frame> &frames() const { return m_frames; }
    /// Answers whether there was any.
    bool remove(const QByteArray &identifier);
    void removeUserText(const QString &description);
    /// Adds a text frame. A user text has a description.
    void addText(const QByteArray &identifier, const QString &text, const QString &description = {});

private:
    int m_version = 4;
    QList<ID3Frame> m_frames;
    /// What follows the frames and is none.
    QByteArray m_rest;
};
