#include "SonveraShared/Audio/WaveCopies.h"

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Audio/WavWriter.h"
#include "SonveraShared/Audio/AudioExport.h"

#include <algorithm>
#include <map>

std::optional<WaveCopies> WaveCopies::find(const AudioAsset &asset, const AudioFileSettings &settings) {
    if (settings.type != AudioFileSettings::Type::Wav)
        return {};
    struct File {
        RiffFile riff;
        std::shared_ptr<DiskFile> file = std::make_shared<DiskFile>();
    };
    // All stay open until the end.
    constexpr size_t mostFiles = 64;
    std::map<QString, File> files;
    const auto isWanted = [&](const RiffFormat &format) {
        return format.tag == (settings.isFloat ? 3 : 1) && format.bitsPerSample == settings.bitDepth &&
               AudioFormat{int(format.sampleRate), format.channels} == settings.format &&
               format.bytesPerFrame == format.channels * format.bitsPerSample / 8;
    };
    QList<RenderSegment> segments;
    for (const RenderTrack &track : asset.tracks) {
        if (track.boost || track.rate != 1)
            return {};
        segments += track.segments;
    }
    std::ranges::stable_sort(segments, {}, &RenderSegment::start);

    const int rate = settings.format.sampleRate;
    WaveCopies copies;
    copies.m_settings = settings;
    for (const RenderSegment &segment : std::as_const(segments)) {
        File &source = files[segment.path];
        const bool isOpen =
            source.file->isOpen() ||
            (files.size() <= mostFiles && source.riff.open(segment.path, RiffFile::Access::Read) &&
                source.file->open(segment.path, DiskFile::Mode::Reading));
        const qint64 first = segment.start.converted(rate).value();
        const qint64 end = (segment.start + segment.source.duration).converted(rate).value();
        const qint64 from = segment.source.start.converted(rate).value();
        if (!isOpen || !isWanted(source.riff.format()) || source.riff.isUnfinished() ||
            first != copies.length() || from < 0 || from + end - first > source.riff.length())
            return {};
        copies.m_bytesPerFrame = source.riff.format().bytesPerFrame;
        copies.m_copies.append(
            {source.file, source.riff.dataOffset() + from * copies.m_bytesPerFrame, end - first});
    }
    return copies.m_copies.isEmpty() ? std::nullopt : std::optional(copies);
}

qint64 WaveCopies::length() const {
    qint64 length = 0;
    for (const Copy &copy : m_copies)
        length += copy.frames;
    return length;
}

bool WaveCopies::write(const QString &path, KTNSProgress &progress, Error *error) const {
    WavWriter writer;
    if (!writer.open(path, m_settings, AudioFileWriter::Placement::WhenFinished, error) ||
        !hasRoom(writer, length(), error))
        return false;
    const qint64 portion = (qint64(16) << 20) / m_bytesPerFrame;
    for (const Copy &copy : m_copies)
        for (qint64 done = 0; done < copy.frames; done += portion) {
            const qint64 frames = std::min(portion, copy.frames - done);
            if (progress.isCanceled())
                return fail(error, Error::cocoa(CocoaError::UserCancelled));
            if (!writer.copy(*copy.file, copy.offset + done * m_bytesPerFrame, frames, error))
                return false;
            progress.setCurrentProgress(float(double(writer.length()) / m_settings.format.sampleRate));
        }
    return writer.finish(error);
}
