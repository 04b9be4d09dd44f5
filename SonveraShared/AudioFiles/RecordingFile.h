#pragma once

#include "MPEG4/MP4Subtitle.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"
#include "SonveraShared/AudioFiles/AudioFileMetadata.h"

#include <QVariantMap>

#include <functional>
#include <memory>

inline const QString RecordingFileErrorDomain = u"RecordingFileErrorDomain"_s;

/// Whether a file was read and makes no sense. Any other failure to read one says nothing about what it
/// holds.
bool isDamage(const Error &error);

inline const QString RecordingFileAudioPropertyKeyFileModificationDate = u"fileModificationDate"_s;
inline const QString RecordingFileAudioPropertyKeyFileSize = u"fileSize"_s;
inline const QString RecordingFileAudioPropertyKeyDuration = u"duration"_s;
inline const QString RecordingFileAudioPropertyKeySampleRate = u"sampleRate"_s;
inline const QString RecordingFileAudioPropertyKeyNumberOfChannels = u"numberOfChannels"_s;

inline const QString RecordingFileMetadataKeyTitle = u"title"_s;
inline const QString RecordingFileMetadataKeyDate = u"date"_s;
inline const QString RecordingFileMetadataKeyUID = u"uid"_s;

/// Reads and writes what belongs to a memo inside its audio file; one subclass for each format.
///
/// Made for an operation or a few, on any thread; the file is open only while one runs. This class itself
/// stands for formats that hold no metadata: all but the audio properties fails.
class RecordingFile {
public:
    using Supports = std::function<bool(const Url &)>;
    using Make = std::function<std::shared_ptr<RecordingFile>()>;
    /// Formats are asked in the order of their registration, the system's own first.
    static void registerClass(const Supports &supports, const Make &make);
    /// Never null.
    static std::shared_ptr<RecordingFile> recordingFileWithURL(const Url &url);

    virtual ~RecordingFile() = default;
    const Url &fileURL() const { return m_fileURL; }
    void setFileURL(const Url &url) { m_fileURL = url; }
    /// The rate, in Hz, that the memo was recorded with, or 0. It helps a repair, whose media data don't
    /// tell.
    double expectedSampleRate() const { return m_expectedSampleRate; }
    void setExpectedSampleRate(double rate) { m_expectedSampleRate = rate; }

    AudioFileMetadata readMetadataAndReturnError(Error *error = nullptr);
    /// Writes the fields that aren't null.
    bool writeMetadata(const AudioFileMetadata &metadata, Error *error = nullptr);

    /// Empty when there is no such file. Without duration, rate and channels where no sound can be read.
    QVariantMap loadAudioPropertiesAndReturnError(Error *error = nullptr) const;

    /// Empty when there is none; that alone is no error.
    virtual QVariantMap loadMetadataAndReturnError(Error *error = nullptr);
    /// Lays the values over those that are there.
    virtual bool saveMetadata(const QVariantMap &metadata, Error *error = nullptr);
    /// Null when the file has no list.
    virtual std::shared_ptr<BookmarkList> loadBookmarksAndReturnError(Error *error = nullptr);
    virtual bool saveBookmarks(const BookmarkList &bookmarks, Error *error = nullptr);
    /// Null when there is none.
    virtual MP4Subtitle loadTranscriptionAndReturnError(Error *error = nullptr);
    /// A null one removes it.
    virtual bool saveTranscription(const MP4Subtitle &transcription, Error *error = nullptr);

    /// Whether the file has an old fault of form that updating mends.
    virtual bool needsUpdateFormat() const { return false; }
    virtual bool updateFormatAndReturnError(Error *error = nullptr);
    /// Whether it looks like a recording that was interrupted.
    virtual bool needsRepair() const { return false; }
    /// Repairs a copy and puts it in the file's place once its sound can be played. False, and the file as it
    /// was, with an error when it can't be done, and without one when there was nothing to do. Reports to the
    /// thread's current progress, which may cancel it.
    bool repairFileAndReturnError(Error *error = nullptr) { return repairFile({}, error); }
    /// The same. Before the damaged file goes, it's handed over under another name, and stays if that fails.
    using Keeper = std::function<bool(const Url &damaged, Error *error)>;
    bool repairFile(const Keeper &keep, Error *error = nullptr);

protected:
    using RepairRoutine =
        std::function<bool(const std::function<bool(quint64 completed, quint64 total)> &callback)>;

    /// Repairs the file at `url` in place. True when something was repaired and the sound can now be played;
    /// false without an error when there was nothing to do.
    virtual bool repairFileAtURL(const Url &url, Error *error);
    static bool runRepair(const RepairRoutine &routine);

    static bool setFileTypeNotSupportedError(Error *error);
    static bool setFileNotFoundError(Error *error);
    /// False, with an error, without a URL.
    bool hasFileURL(Error *error) const { return !m_fileURL.isNull() || setFileNotFoundError(error); }

private:
    Url m_fileURL;
    double m_expectedSampleRate = 0;
};
