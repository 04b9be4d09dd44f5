#include "SonveraShared/Model/MemoValues.h"

#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/TagList.h"

#include <cmath>

namespace {

/// Nobody reads more of a title or of tags. Drawing a file's millions of characters would hold up each start.
constexpr qsizetype longestText = 10'000;

// Values of another kind change nothing. The null marker stands for a value that was taken away.

void take(const QVariant &value, QString &field) {
    if (!isText(value) && !isNullValue(value))
        return;
    field = value.toString();
    if (field.size() > longestText)
        field.truncate(field[longestText].isLowSurrogate() ? longestText - 1 : longestText);
}

void take(const QVariant &value, std::optional<Date> &field) {
    // One that is no number comes before no other, nor after it, and would mix up the list.
    if (isDate(value) && std::isfinite(value.value<Date>().secondsSince2001()))
        field = value.value<Date>();
    else if (isNullValue(value))
        field.reset();
}

void take(const QVariant &value, double &field) {
    if (isNumber(value) && std::isfinite(value.toDouble()))
        field = value.toDouble();
}

void take(const QVariant &value, bool &field) {
    if (isNumber(value))
        field = value.toBool();
}

template <std::integral T>
void take(const QVariant &value, T &field) {
    if (!isNumber(value) || !std::isfinite(value.toDouble()))
        return;
    const double number = value.toDouble();
    const double largest = std::min(double(std::numeric_limits<T>::max()), 0x1p53);
    field = T(std::clamp(number, std::is_signed_v<T> ? -largest : 0, largest));
}

/// As memos have them: files may have a list.
QVariant tagsAsText(const QVariant &value) {
    const QVariantList tags = value.toList();
    return isList(value) && std::all_of(tags.begin(), tags.end(), isText)
               ? TagList::stringFromTags(value.toStringList())
               : value;
}

QVariant asVariant(const QString &text) {
    return text.isNull() ? QVariant() : text;
}

QVariant asVariant(const std::optional<Date> &date) {
    return date ? QVariant::fromValue(*date) : QVariant();
}

QVariant asVariant(const EditList &) {
    return {};
}

QVariant asVariant(std::integral auto value) {
    return QVariant::fromValue(value);
}

QVariant asVariant(double value) {
    return value;
}

QStringList keysOfKind(std::optional<MemoValueKind> kind) {
    QStringList keys;
    forEachMemoValue([&](const auto &value) {
        if (!kind || value.kind == *kind)
            keys.append(value.key);
    });
    return keys;
}

} // namespace

const QStringList &infoKeys() {
    // Never destroyed, since memos may still be saved while the program ends.
    static const auto &keys = *new QStringList(keysOfKind({}));
    return keys;
}

const QStringList &audioKeys() {
    static const auto &keys = *new QStringList(keysOfKind(MemoValueKind::OfSound));
    return keys;
}

void takeValues(const QVariantMap &values, RecordingRow &row) {
    forEachMemoValue([&]<typename T>(const MemoValue<T> &value) {
        if constexpr (!std::is_same_v<T, EditList>)
            if (value.kind != MemoValueKind::Checked) {
                const QVariant given = values.value(value.key);
                take(value.key == Recording::tagsKey ? tagsAsText(given) : given, row.*value.field);
            }
    });
    if (values.contains(Recording::reminderDateKey))
        row.reminderActive = row.reminderDate && (row.reminderDate->secondsSinceNow() > 0 ||
                                                     values.value(Recording::reminderActiveKey).toBool());
}

QVariantMap plainValuesOf(const RecordingRow &row) {
    QVariantMap values;
    forEachMemoValue([&](const auto &value) {
        if (value.kind != MemoValueKind::Plain)
            return;
        const QVariant stored = asVariant(row.*value.field);
        if (stored.isValid())
            values.insert(value.key, stored);
    });
    // Files have frames as a real number.
    values.insert(Recording::volumeBoostPositionKey, double(row.volumeBoostPosition));
    return values;
}

QVariant valueWithKey(const QString &key, const RecordingRow &row) {
    QVariant found;
    forEachMemoValue([&](const auto &value) {
        if (value.key == key)
            found = asVariant(row.*value.field);
    });
    return found;
}

EditList inPresentFolder(EditList editList) {
    // Most memos have none, and are asked one by one at the start.
    if (editList.isEmpty())
        return editList;
    const Url folder = MemoFolders::localReferenceURL();
    for (qsizetype index = 0; index < editList.size(); ++index) {
        SoundPart part = editList[index];
        const Url here = folder.appendingPathComponent(part.file.lastPathComponent());
        if (!part.file || part.file == here || KT_fileExistsAtURL(part.file) || !KT_fileExistsAtURL(here))
            continue;
        part.file = here;
        editList.setPart(index, part);
    }
    return editList;
}
