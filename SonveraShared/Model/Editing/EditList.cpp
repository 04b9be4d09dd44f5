#include "SonveraShared/Model/Editing/EditList.h"

#include "Platform/Kernel/Values.h"

#include <algorithm>
#include <cmath>

namespace {
/// In seconds, less than a frame.
constexpr double nothing = 1e-6;

double lengthOf(const SoundPart &part) {
    return part.length.value_or(0);
}
} // namespace

std::optional<EditList> EditList::fromStored(const QVariant &stored) {
    if (!isList(stored))
        return {};
    EditList list;
    for (const QVariant &one : stored.toList()) {
        const auto part = SoundPart::fromStored(one);
        if (!part)
            return {};
        list.m_parts.append(*part);
    }
    return list;
}

QVariantList EditList::toStored(const Url &ownFile) const {
    QVariantList stored;
    for (const SoundPart &part : parts(ownFile))
        stored.append(part.toStored());
    return stored;
}

EditList EditList::forFileNamed(const QString &name) const {
    EditList list = *this;
    for (SoundPart &part : list.m_parts)
        if (part.file && part.file.lastPathComponent() == name)
            part.file = {};
    return list;
}

QList<SoundPart> EditList::parts(const Url &ownFile) const {
    QList<SoundPart> parts = m_parts;
    for (SoundPart &part : parts)
        if (!part.file)
            part.file = ownFile;
    return parts;
}

double EditList::startOf(qsizetype index) const {
    double start = 0;
    for (qsizetype i = 0; i < std::min(index, size()); ++i)
        start += lengthOf(m_parts[i]);
    return start;
}

qsizetype EditList::partAt(double position) const {
    double start = 0;
    for (qsizetype i = 0; i < size(); ++i) {
        const double end = start + lengthOf(m_parts[i]);
        if (position < end || (end == start && position <= start))
            return i;
        start = end;
    }
    return size() - 1;
}

qsizetype EditList::insert(double position, const SoundPart &part, double sampleRate) {
    const double place = std::clamp(position, 0.0, duration());
    qsizetype index = std::max<qsizetype>(partAt(place), 0);
    const double into = place - startOf(index);
    if (into > nothing) {
        SoundPart &former = m_parts[index++];
        SoundPart rest = former;
        rest.cutStart(into, sampleRate);
        former.length = into;
        if (lengthOf(rest) > nothing)
            m_parts.insert(index, rest);
    }
    m_parts.insert(index, part);
    return index;
}

void EditList::remove(qsizetype index) {
    m_parts.removeAt(index);
    if (index == 0 || index == size())
        return;
    SoundPart &former = m_parts[index - 1];
    const SoundPart &next = m_parts[index];
    if (former.file != next.file || std::abs(former.from + lengthOf(former) - next.from) > nothing)
        return;
    if (next.length)
        former.length = lengthOf(former) + *next.length;
    else
        former.length.reset();
    m_parts.removeAt(index);
}

double EditList::growOwnFile(double formerDuration, double duration) {
    constexpr double tolerance = 0.1;
    const double added = duration - formerDuration;
    for (qsizetype index = size() - 1; index >= 0; --index) {
        SoundPart &part = m_parts[index];
        const double end = startOf(index + 1);
        if (part.file || !part.length || std::abs(part.from + *part.length - formerDuration) > tolerance)
            continue;
        part.length = duration - part.from;
        return end;
    }
    const double end = this->duration();
    m_parts.append({.from = formerDuration, .length = added});
    return end;
}

QList<Url> EditList::overwrite(qsizetype index, double length, double sampleRate) {
    QList<Url> files;
    for (double left = length; left > 0 && index >= 0 && index + 1 < size();) {
        SoundPart &next = m_parts[index + 1];
        const double available = lengthOf(next);
        if (left < available) {
            next.cutStart(left, sampleRate);
            break;
        }
        files.append(next.file);
        m_parts.removeAt(index + 1);
        left -= available;
    }
    return files;
}
