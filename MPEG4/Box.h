#pragma once

#include "MPEG4/BoxHeader.h"
#include "MPEG4/ReadingBudget.h"

#include <QByteArray>

#include <optional>
#include <vector>

/// A box in memory, with the boxes inside it where its type is known to hold any.
///
/// What was parsed is written back byte for byte, whatever it is, except where it was changed.
struct Box {
    BoxType type = 0;
    /// All of a leaf; else what stands before the first child (version and flags, an entry count, fixed
    /// fields).
    QByteArray content;
    std::vector<Box> children;
    /// What follows the last child, such as the zeros that end some lists.
    QByteArray tail;
    /// Its size was stored in 64 bits.
    bool hasWideSize = false;

    /// From the bytes of a whole box, header included. Nothing if they don't hold exactly one. Boxes that the
    /// budget doesn't allow stay one piece.
    static std::optional<Box> parse(QByteArrayView bytes, ReadingBudget &budget);
    static std::optional<Box> parse(QByteArrayView bytes);

    quint64 size() const;
    void appendTo(QByteArray &bytes) const;
    QByteArray toBytes() const;

    /// The first box at a path of types such as "mdia.minf.stbl", or null.
    const Box *find(QByteArrayView path) const;
    Box *find(QByteArrayView path);
    /// The same; makes what is missing of the path, each at the end of its parent.
    Box &findOrAdd(QByteArrayView path);
    /// Removes the direct children of a type; answers how many there were.
    size_t removeChildren(BoxType type);

    /// A value inside `content`; 0 when it is too short.
    quint32 u32At(qsizetype offset) const;
    quint64 u64At(qsizetype offset) const;
    /// Does nothing when `content` is too short.
    void setU32At(qsizetype offset, quint32 value);
    void setU64At(qsizetype offset, quint64 value);
    /// The version of a full box.
    quint8 version() const { return content.isEmpty() ? 0 : static_cast<quint8>(content.front()); }
};
