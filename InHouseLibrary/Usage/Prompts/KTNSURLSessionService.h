#pragma once

#include "Platform/Kernel/Object.h"
#include "Platform/Network/HttpMessage.h"

/// Sends requests, or answers them in the place of a server. Any thread may call; the completions come on
/// another one, or at once.
class KTNSURLSessionService : public Object {
public:
    using DataCompletion = std::function<void(const QByteArray &, const HttpResponse &, const Error &)>;
    /// The file is the receiver's, who removes it with KT_removeTemporaryFileURL(). Null when nothing came.
    using DownloadCompletion = std::function<void(const Url &, const HttpResponse &, const Error &)>;

    /// The real one, unless another was set.
    static std::shared_ptr<KTNSURLSessionService> sharedSession();
    static void setSharedSession(const std::shared_ptr<KTNSURLSessionService> &session);

    virtual void requestData(const HttpRequest &request, DataCompletion completion);
    virtual void requestDownload(const HttpRequest &request, DownloadCompletion completion);
};
