#pragma once

#include "InHouseLibrary/Storage/KTNSFileManager.h"

class KTWCSessionManagerWithFileManager;

inline const QString KTWCFileManagerErrorDomain = u"KTWCFileManagerErrorDomain"_s;

/// The files that the other device serves, as a store. Of a URL, only the path counts.
///
/// The other side makes missing parents unasked. Attributes aren't sent: new files get the date of their
/// contents, and none is replaced.
class KTWCFileManager : public KTNSFileManager {
public:
    static std::shared_ptr<KTWCFileManager> defaultManager();
    /// With another requester than the shared one.
    void init(const std::shared_ptr<KTWCSessionManagerWithFileManager> &wcmanager = nullptr);
    std::shared_ptr<KTWCSessionManagerWithFileManager> wcmanager() const;

    /// How long an operation may take; 0 for as long as the other device needs, which may be out of reach.
    double timeout() const { return m_timeoutSeconds; }
    void setTimeout(double seconds) { m_timeoutSeconds = seconds; }

protected:
    Url doCreateDirectory(const Url &url, bool withIntermediateDirectories, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileFromURL(const Url &url, const Url &contentsFromURL, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    Url doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    bool doRemoveItem(const Url &url, Error *error, const Progress &progress) override;
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) override;
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &progress) override;
    MappedFile doContents(
        const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) override;

private:
    /// Has the other device asked, unless the URLs can't name anything there, and blocks until the request
    /// has ended. Answers whether it was granted.
    bool perform(const QList<Url> &urls, const std::function<Progress()> &startRequest,
        const Progress &informProgress, Error *error) const;

    // Empty for the shared one, which is made when it is first needed.
    std::shared_ptr<KTWCSessionManagerWithFileManager> m_wcmanager;
    std::atomic<double> m_timeoutSeconds = 0;
};
