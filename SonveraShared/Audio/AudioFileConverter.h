#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Audio/AudioFileWriter.h"
#include "SonveraShared/Audio/KTAVComposition.h"
#include "SonveraShared/Audio/SoundPart.h"

/// Turns parts of files, which follow each other without gaps, into sound that can be played, or into one new
/// file. May be used from any thread.
class AudioFileConverter {
public:
    static bool AACEncoderAvailable();
    /// Whether both files hold the same sound, whatever else they hold. False where one can't be read to its
    /// end, or `goesOn` doesn't hold any more.
    static bool audioContentsEqualAtURL(
        const Url &first, const Url &second, const std::function<bool()> &goesOn = {});

    /// Nothing when a source can't be read, unless the part that can be read may be returned. In either case
    /// the error is that of the first unreadable source and names all of them under
    /// AudioFileConverterUnreadableURLsKey.
    static std::optional<KTAVComposition> compositionFromSourceFileDescription(
        const QList<SoundPart> &parts, bool canReturnPartialComposition = false, Error *error = nullptr);
    /// The sources that can be reached but hold no sound, so that a repair may help. The error is that of one
    /// that can't be reached.
    static QList<Url> problematicFilesMergingFiles(const QList<SoundPart> &parts, Error *error = nullptr);
    /// For the player: RenderGraph(asset->tracks, asset->format()). With `alwaysAddAudioMix` its boost can be
    /// switched on later. Errors as above.
    static std::optional<AudioAsset> assetMergingFiles(const QList<SoundPart> &parts,
        bool alwaysAddAudioMix = false, bool canReturnPartialAsset = false, Error *error = nullptr);
    /// Played that much faster, its pitch kept or following. 0 and 1 leave it as it is.
    static AudioAsset assetChangingAsset(
        const AudioAsset &asset, double playbackRate, bool pitchCorrectionEnabled);

    /// In decibels; the smaller the factor, the louder. 0 is no boost.
    static double gainDBForVolumeBoost(double volumeBoost);
    /// Also while the asset, or a copy of it, plays. False where it has nothing to set.
    static bool setVolumeBoost(double volumeBoost, const AudioAsset &asset);

    /// Comes once, when the work has ended, on a thread of the converter's. A failure has a reason, and left
    /// no file; a cancelled export fails with the Cocoa domain's "user cancelled", at once if it still
    /// waited.
    using Completion = std::function<void(bool isWritten, const Error &error)>;

    // Exports. They return at once with a cancelable progress in seconds of sound, and run one after the
    // other, at a lower priority than recording and playing. The file takes its name when it's finished;
    // until then, whatever had that name stays.
    //
    // What the settings leave open (a sample rate or channel count of 0) is taken from the sources. Where
    // these have the format that is asked for, their sound isn't encoded again, except around the cuts;
    // behind a cut it may then play up to 13 ms earlier or later.

    static KTNSProgress::Pointer convertAsset(const AudioAsset &asset, const Url &writingToURL,
        const AudioFileSettings &settings, const Completion &completionHandler);
    /// With `ignoringErrors`, what can't be read is left out. The completion then gets an error although the
    /// file is written: its sources hold more than it does.
    static KTNSProgress::Pointer consolidateComposition(const KTAVComposition &composition,
        const Url &writingURL, const AudioFileSettings &settings, bool ignoringErrors,
        const Completion &completion);
    /// The whole file played that much faster, its pitch following, in the file's own format.
    static KTNSProgress::Pointer convertURL(const Url &url, const Url &writingToURL, double playbackRate,
        const Completion &completionHandler = {});
};

/// In the user info of an error: the list of sources that were left out, or can't be.
inline const QString AudioFileConverterUnreadableURLsKey = u"UnreadableURLs"_s;
inline const QString AudioFileConverterErrorDomain = u"AudioFileConverterErrorDomain"_s;
