#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Paths.h"
#include "SonveraShared/Model/Files/FileRemovals.h"
#include "SonveraShared/Model/RecordingList.h"
#include "SonveraShared/Model/SourceDescriptions.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {

using namespace SourceDescription;

/// Less than a frame.
constexpr double nothing = 1e-6;

double lengthBefore(const QVariantList &descriptions, qint64 index) {
    double sum = 0;
    for (qint64 i = 0; i < std::min<qint64>(index, descriptions.size()); ++i)
        sum += length(descriptions[i]);
    return sum;
}

qint64 indexForPosition(const QVariantList &descriptions, double givenPosition) {
    const double position = std::max(givenPosition, 0.0);
    double start = 0;
    for (qint64 i = 0; i < descriptions.size(); ++i) {
        const double end = start + length(descriptions[i]);
        if (position >= start && (position < end || (end == start && position == start)))
            return i;
        start = end;
    }
    return descriptions.isEmpty() ? NotFound : descriptions.size() - 1;
}

} // namespace

void SourceDescription::store(const Recording &recording, QString ownName, QVariantList descriptions,
    const std::function<void(const QVariantList &)> &set) {
    for (bool isStored = false; !isStored; isStored = recording.fileName() == ownName) {
        const QString name = recording.fileName();
        for (QVariant &description : descriptions)
            if (const Url place = url(description);
                name != ownName && !ownName.isEmpty() && place.lastPathComponent() == ownName)
                setUrl(description, place.deletingLastPathComponent().appendingPathComponent(name));
        ownName = name;
        set(descriptions);
    }
}

void Recording::setSourceFileDescriptions(const QVariantList &descriptions) {
    changeEditList(checkedSourceFileDescriptions(descriptions).value_or(QVariantList()));
}

void Recording::changeEditList(const QVariantList &descriptions) {
    change(&RecordingRow::sourceFileDescriptions, descriptions, QStringLiteral("sourceFileDescriptions"));
    identityDidChange();
}

double Recording::playTimeTillFileDescriptionIndex(qint64 index) const {
    return lengthBefore(sourceFileDescriptions(), index);
}

qint64 Recording::indexOfFileDescriptionForPosition(double position) const {
    return indexForPosition(sourceFileDescriptions(), position);
}

ReservedFileName Recording::reserveSegmentName() const {
    const qint64 number = std::max<qint64>(sourceFileDescriptions().size(), 1) + 1;
    return reserveUniqueFileName(UserDefaults::newRecordingFormat(),
        ::format("%@ %ld", Paths::deletingPathExtension(fileName()), number));
}

qint64 Recording::insertFileDescriptionAtPosition(double givenPosition, ReservedFileName name) {
    const QString ownName = fileName();
    QVariantList descriptions = sourceFileDescriptions();
    if (descriptions.isEmpty()) {
        const Url url = currentURL();
        if (!url)
            return NotFound;
        descriptions.append(QVariantMap{{AudioFileConverterSourceDescriptionURL, QVariant::fromValue(url)},
            {AudioFileConverterSourceDescriptionFromPosition, 0.0},
            {AudioFileConverterSourceDescriptionLength, duration()},
            {AudioFileConverterSourceDescriptionVolume, volume()},
            {AudioFileConverterSourceDescriptionVolumeBoostPosition, volumeBoostPosition()}});
    }
    const double position = std::min(givenPosition, lengthBefore(descriptions, descriptions.size()));
    if (!name)
        name = reserveSegmentName();

    qint64 index = indexForPosition(descriptions, position);
    const double into = position - lengthBefore(descriptions, index);
    if (into > nothing) {
        QVariant &former = descriptions[index++];
        const double restLength = length(former) - into;
        if (restLength > nothing) {
            QVariant rest = former;
            cutStart(rest, into, sampleRate());
            setLength(rest, restLength);
            setLength(former, into);
            descriptions.insert(index, rest);
        }
    }
    descriptions.insert(
        index, QVariantMap{{AudioFileConverterSourceDescriptionURL,
                               QVariant::fromValue(localReferenceURL().appendingPathComponent(*name))},
                   {AudioFileConverterSourceDescriptionFromPosition, 0.0},
                   {AudioFileConverterSourceDescriptionLength, 0.0}});
    {
        const std::lock_guard lock(monitor());
        m_reservedNames.append(name);
    }
    store(*this, ownName, descriptions, [this](const QVariantList &list) { changeEditList(list); });
    return index;
}

void Recording::updateFileDescriptionAtIndex(qint64 index, double withLength) {
    QVariantList descriptions = sourceFileDescriptions();
    if (index < 0 || index >= descriptions.size())
        return;
    setLength(descriptions[index], withLength);
    changeEditList(descriptions);
}

void Recording::makeOverwriteFileDescriptionAtIndex(qint64 index, double deltaLength) {
    const QString ownName = fileName();
    QVariantList descriptions = sourceFileDescriptions();
    QList<FileRemoval> files;
    for (double left = deltaLength; left > 0 && index >= 0 && index + 1 < descriptions.size();) {
        QVariant &next = descriptions[index + 1];
        const double available = length(next);
        if (left < available) {
            cutStart(next, left, sampleRate());
            setLength(next, available - left);
            break;
        }
        files.append({url(next).path(), uid()});
        descriptions.removeAt(index + 1);
        left -= available;
    }
    store(*this, ownName, descriptions, [this](const QVariantList &list) { changeEditList(list); });
    files.removeIf([&](const FileRemoval &file) { return containsURL(Url::fromFilePath(file.path, false)); });
    if (!files.isEmpty())
        fileOperationQueue()->async([self = sharedFrom(this), files] {
            // Without a row that lets go of them, they stay.
            if (!self->database() || self->commitRow(files))
                removeNotedFiles(files, self->database(), self->recordingList(), self.get());
        });
}
