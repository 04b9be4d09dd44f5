#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Kernel/MainLoop.h"

class MetadataQuery;

/// Learnt from the transfers so far, 0 at first.
extern std::atomic<double> KTNSUbiquitousItemProgressAverageDownloadBytesPerSecond;
extern std::atomic<double> KTNSUbiquitousItemProgressAverageUploadBytesPerSecond;

/// Follows one file while it comes from the cloud container or goes there, and ends with its transfer, or
/// with an error when the file has gone or nobody is signed in.
///
/// For any other file it shows how the file grows, and whoever works with the file ends it. Until there is a
/// real figure, it shows an estimate of up to a half.
class KTNSUbiquitousItemProgress : public KTNSProgress {
public:
    enum Type : qint64 { Download = 0, Upload = 1 };
    /// Null for a null URL. Follows the file from now on, but starts no transfer.
    static std::shared_ptr<KTNSUbiquitousItemProgress> progressWithURL(const Url &url, qint64 type) {
        return make<KTNSUbiquitousItemProgress>(url, type);
    }
    bool init(const Url &url, qint64 type);
    ~KTNSUbiquitousItemProgress() override;

    const Url &url() const { return m_url; }
    qint64 type() const { return m_type; }
    /// Whether the file's volume is reached without a network, as it was found at the start.
    bool isLocalURL() const { return m_isLocalURL; }
    void setLocalURL(bool isLocal) { m_isLocalURL = isLocal; }
    /// The seconds between two looks at the cloud, and between two estimates; 1 at first.
    double refreshInterval() const { return m_refreshInterval; }
    void setRefreshInterval(double seconds);

    /// Asks the cloud container to download the file. Failing to, the progress fails.
    void startCoordinatingURL();

    void setCurrentProgress(float progress) override;
    void progressFinished() override;

private:
    void setupAndStartObserving();
    void stopObserving();
    void setupAndStartQuery();
    void queryNotification();
    void setupAndStartWriteEvents();
    void setMaxProgressFromFileSize();
    void setCurrentProgressFromFileSize();
    void setupProgressUpdateTimer();
    void setCurrentProgressBaseOnElapsedTime();
    void endEstimate();
    void showFigure(float figure);
    void updateAverageSpeedForFinishingNow();
    std::atomic<double> &averageSpeed() const;

    Url m_url;
    qint64 m_type = Download;
    std::atomic<bool> m_isLocalURL = true;
    std::atomic<double> m_refreshInterval = 1;
    /// On the main loop's uptime, which no change of the wall clock moves.
    std::atomic<double> m_startTime = 0;
    /// The last transfer failed before this one was followed, and no other has begun yet.
    std::atomic<bool> m_hasOldError = false;

    // Guarded by the monitor. Of the first two, one at most is there.
    std::shared_ptr<MetadataQuery> m_query;
    std::optional<Observation> m_writes;
    Observation m_gathered, m_updated;
    Timer m_progressUpdateTimer;
};
