/*
 * Makes items of plain files. Each holds one URL and a name that is settled at the start, so its
 * contents are ready without waiting.
 */
#include "InHouseLibrary/Accounts/SendItem.h"

#include "InHouseLibrary/Storage/FileManagerExtensions.h"

namespace {
class FileItem : public SendItem {
public:
    void init(const Url &url, const QString &name) {
        m_url = url;
        // The name has to be without an extension, so "Report.pdf" becomes "Report". A name that
        // was given is taken as it is.
        m_name = name.isEmpty() ? url.deletingPathExtension().lastPathComponent() : name;
    }

    QString name() const override { return m_name; }
    double sizeInBytes() const override { return double(KT_sizeOfItemAtURL(m_url)); }
    Contents contents(const std::shared_ptr<KTNSProgress> &, Error *) override {
        return {m_name, {{m_url, {}}}, nullptr};
    }

private:
    Url m_url;
    QString m_name;
};
} // namespace

const QString SendItem::outdatedKey = u"outdated"_s;

QList<SendItem::Pointer> SendItem::itemsForFileURLs(const QList<Url> &urls, const QStringList &displayNames) {
    QList<Pointer> items;
    // The list of names may be shorter than that of the URLs: value() answers an empty string past
    // its end, and the file's own name is used.
    for (qsizetype i = 0; i < urls.size(); ++i)
        items << make<FileItem>(urls[i], displayNames.value(i));
    return items;
}
