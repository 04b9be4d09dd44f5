/*
 * Reads a box into a tree and writes such a tree back. Parsing descends where prefixSize() knows
 * the place of the first child, and keeps the rest as raw bytes in content or tail. Sizes aren't
 * kept but added up when writing, so a change deep in the tree needs no update of the boxes around
 * it.
 */
#include "MPEG4/Box.h"

#include "Platform/Formats/BigEndian.h"

namespace {
// Damaged files may nest boxes without end.
constexpr int deepestLevel = 16;
// With what it takes to look through many of them.
constexpr quint64 boxCost = 512;

/// How many bytes stand before the children of a box, or -1 for a leaf.
qsizetype prefixSize(BoxType type, BoxType parent, QByteArrayView content) {
    // Entries of this list may have any type, so the parent has to be looked at before the type.
    if (parent == fourCharCode("ilst"))
        return 0;
    switch (type) {
    case fourCharCode("moov"):
    case fourCharCode("trak"):
    case fourCharCode("edts"):
    case fourCharCode("mdia"):
    case fourCharCode("minf"):
    case fourCharCode("gmhd"):
    case fourCharCode("dinf"):
    case fourCharCode("stbl"):
    case fourCharCode("tref"):
    case fourCharCode("udta"):
    case fourCharCode("ilst"):
    case fourCharCode("mvex"):
    case fourCharCode("moof"):
    case fourCharCode("traf"):
        return 0;
    // Version and flags take four bytes, the entry count another four.
    case fourCharCode("stsd"):
        return 8;
    case fourCharCode("meta"):
        // The older form has no version and flags.
        return content.size() >= 8 && content.sliced(4, 4) == QByteArrayView("hdlr") ? 0 : 4;
    case fourCharCode("mp4a"): {
        // Has children only as a sample entry. Its version follows the first 8 bytes. The fixed
        // fields take 28 bytes in version 0; version 1 adds 16, which makes 44, and version 2 adds
        // 36, which makes 64.
        if (parent != fourCharCode("stsd"))
            return -1;
        BigEndianReader reader(content);
        reader.skip(8);
        int version = reader.u16();
        return version == 0 ? 28 : version == 1 ? 44 : version == 2 ? 64 : -1;
    }
    default:
        return -1;
    }
}

Box parseContent(
    const BoxHeader &header, QByteArrayView content, BoxType parent, int level, ReadingBudget &budget) {
    Box box;
    box.type = header.type;
    box.hasWideSize = header.headerSize == 16;
    qsizetype position = prefixSize(header.type, parent, content);
    // Leaves, boxes shorter than their prefix and boxes at level 16 stay whole in content. The
    // outermost box is level 0.
    if (position < 0 || position > content.size() || level >= deepestLevel) {
        box.content = content.toByteArray();
        return box;
    }
    box.content = content.first(position).toByteArray();
    while (position < content.size()) {
        auto rest = content.sliced(position);
        auto child = parseBoxHeader(rest.first(std::min<qsizetype>(rest.size(), 16)), 0, rest.size());
        // Whatever ends the list stays in the tail with all that follows. An open-ended box must
        // not become a child, since writing would replace its size field of 0 with a real size.
        if (!child || child->isOpenEnded || !budget.take(1, boxCost))
            break;
        auto inside = rest.sliced(child->headerSize, static_cast<qsizetype>(child->contentSize()));
        box.children.push_back(parseContent(*child, inside, header.type, level + 1, budget));
        position += static_cast<qsizetype>(child->size);
    }
    box.tail = content.sliced(position).toByteArray();
    return box;
}

BoxType takeType(QByteArrayView &path) {
    BoxType type = BigEndianReader(path).u32();
    // Steps over four characters and the dot: "mdia.minf" leaves "minf", and that leaves an empty
    // path.
    path = path.sliced(std::min<qsizetype>(path.size(), 5));
    return type;
}

Box *firstChild(Box &box, BoxType type) {
    for (Box &child : box.children) {
        if (child.type == type)
            return &child;
    }
    return nullptr;
}
} // namespace

std::optional<Box> Box::parse(QByteArrayView bytes, ReadingBudget &budget) {
    auto header = parseBoxHeader(bytes.first(std::min<qsizetype>(bytes.size(), 16)), 0, bytes.size());
    if (!header || header->size != static_cast<quint64>(bytes.size()))
        return {};
    return parseContent(*header, bytes.sliced(header->headerSize), 0, 0, budget);
}

std::optional<Box> Box::parse(QByteArrayView bytes) {
    ReadingBudget budget(static_cast<quint64>(bytes.size()));
    return parse(bytes, budget);
}

quint64 Box::size() const {
    // Starts with the 8 bytes of a plain header. With 4 bytes of content and one empty child, the
    // box has 8 + 4 + 8 = 20 bytes.
    quint64 size = 8 + content.size() + tail.size();
    for (const Box &child : children)
        size += child.size();
    return hasWideSize || size > UINT32_MAX ? size + 8 : size;
}

void Box::appendTo(QByteArray &bytes) const {
    quint64 size = this->size();
    BigEndianWriter header;
    // Must agree with size(), which has added 8 bytes in just these cases. A 1 in the short size
    // field says that a 64-bit size follows the type.
    if (hasWideSize || size > UINT32_MAX)
        header.u32(1).u32(type).u64(size);
    else
        header.u32(static_cast<quint32>(size)).u32(type);
    bytes += header.result();
    bytes += content;
    for (const Box &child : children)
        child.appendTo(bytes);
    bytes += tail;
}

QByteArray Box::toBytes() const {
    QByteArray bytes;
    bytes.reserve(static_cast<qsizetype>(size()));
    appendTo(bytes);
    return bytes;
}

const Box *Box::find(QByteArrayView path) const {
    // The other overload changes nothing, so the cast does no harm.
    return const_cast<Box *>(this)->find(path);
}

Box *Box::find(QByteArrayView path) {
    Box *box = this;
    while (box && !path.isEmpty())
        box = firstChild(*box, takeType(path));
    return box;
}

Box &Box::findOrAdd(QByteArrayView path) {
    Box *box = this;
    while (!path.isEmpty()) {
        BoxType type = takeType(path);
        Box *child = firstChild(*box, type);
        if (!child) {
            // This may move the siblings in memory, so pointers to children of this box that were
            // taken earlier must not be used afterwards.
            box->children.push_back(Box{.type = type});
            child = &box->children.back();
        }
        box = child;
    }
    return *box;
}

size_t Box::removeChildren(BoxType type) {
    return std::erase_if(children, [type](const Box &child) { return child.type == type; });
}

quint32 Box::u32At(qsizetype offset) const {
    // The offset must not be negative. With 6 bytes of content, offset 2 can still be read, while
    // 3 gives 0.
    return offset + 4 <= content.size() ? qFromBigEndian<quint32>(content.constData() + offset) : 0;
}

quint64 Box::u64At(qsizetype offset) const {
    return offset + 8 <= content.size() ? qFromBigEndian<quint64>(content.constData() + offset) : 0;
}

void Box::setU32At(qsizetype offset, quint32 value) {
    if (offset + 4 <= content.size())
        qToBigEndian(value, content.data() + offset);
}

void Box::setU64At(qsizetype offset, quint64 value) {
    if (offset + 8 <= content.size())
        qToBigEndian(value, content.data() + offset);
}
