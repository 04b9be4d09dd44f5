#include "SonveraShared/Audio/AudioExport.h"

#include "Platform/Audio/AudioBuffer.h"

bool AudioExport::run(Error *error) {
    if (!source.length())
        return fail(error, Error::cocoa(CocoaError::FileReadCorruptFile));
    const auto writer =
        AudioFileWriter::create(path, settings, AudioFileWriter::Placement::WhenFinished, error);
    if (!writer)
        return false;
    AudioBuffer sound(source.format(), source.format().sampleRate);
    while (source.position() < source.length()) {
        const qint64 frames = source.read(sound.samples(), sound.frames(), error);
        if (frames < 0 || !writer->write(sound.samples(), frames, error))
            return false;
        if (progress.isCanceled())
            return fail(error, Error::cocoa(CocoaError::UserCancelled));
        progress.setCurrentProgress(float(double(source.position()) / settings.format.sampleRate));
    }
    return writer->finish(error);
}
