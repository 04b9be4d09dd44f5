#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Optional/WatchSession.h"

using KTWCSessionManagerWithFileManagerTransfer = WatchTransfer;

/// Follows something that is on its way already, and ends with it.
class KTWCSessionManagerWithFileManagerProgress : public KTNSProgress {
public:
    using Transfer = std::shared_ptr<KTWCSessionManagerWithFileManagerTransfer>;

    /// Named after the place where it goes. Cancelling it cancels the transfer.
    static std::shared_ptr<KTWCSessionManagerWithFileManagerProgress> progressRestoringTransfer(
        const Transfer &transfer, const QString &remotePath);

    Transfer transfer() const;
    void setTransfer(const Transfer &transfer);

private:
    void update();

    // Guarded by the monitor.
    Transfer m_transfer;
    Observation m_observation;
};
