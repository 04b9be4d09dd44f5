#pragma once

#include "InHouseLibrary/Server/KTNSWebDAVFileServer.h"
#include "Sonvera/Serving/SVFileManager.h"

/// Serves the memos: to browsers as a page where they can be played, fetched and added, to others as a
/// network drive. A memo that is loaded here can't be deleted or replaced there.
class SVWebDAVRecordingServer : public KTNSWebDAVFileServer {
public:
    /// By HTTP, on the port of the settings.
    static std::shared_ptr<SVWebDAVRecordingServer> sharedServer();
    /// By HTTPS, with an identity of its own.
    static std::shared_ptr<SVWebDAVRecordingServer> sharedHTTPSServer();

    void init(quint16 port, const RecordingList::Pointer &list);

protected:
    void startProcessingRequest(const Request &request, const Connection &connection) override;
    /// A memo that is being recorded isn't waited for.
    void startProcessingGetOrHead(const Request &request, const Connection &connection) override;
    void serveIndex(const Request &request, const Connection &connection) override;
    /// With the page, which says why.
    void replyRefusedForm(const Connection &connection, int status) override;
    /// An address with a query is one to be downloaded.
    QString mimeTypeForRespondingToRequest(const Request &request, bool *prefersDownload) override;

    KTNSData64 dataWithContentsOfURL(const Url &url) override { return m_memos->dataWithContentsOfURL(url); }
    int statusForUpload(const Url &url, ExistingItem existing) override;
    QString temporaryFileForUpload(const Url &url) override;
    int storeUpload(const QString &file, const Url &url, ExistingItem existing) override;
    bool createPlaceholder(const Url &url) override;
    int removeItem(const Url &url) override;
    int copyItem(const Url &from, const Url &to, bool withContents, bool replaces) override;
    int moveItem(const Url &from, const Url &to, bool replaces) override;

private:
    QString pageOfMemos(const QString &notice = {}) const;

    RecordingList::Pointer m_list;
    std::shared_ptr<SVFileManager> m_memos;
};
