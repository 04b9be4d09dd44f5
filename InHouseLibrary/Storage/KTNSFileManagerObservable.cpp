#include "InHouseLibrary/Storage/KTNSFileManagerObservable.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"

void KTNSFileManagerObservable::init(const std::shared_ptr<KTNSFileManager> &fileManager,
    const std::weak_ptr<KTNSFileManagerObservableDelegate> &delegate) {
    m_fileManager = fileManager;
    m_delegate = delegate;
}

std::shared_ptr<KTNSFileManagerObservable> KTNSFileManagerObservable::fileManagerWithFileManager(
    const std::shared_ptr<KTNSFileManager> &fileManager,
    const std::weak_ptr<KTNSFileManagerObservableDelegate> &delegate) {
    return make<KTNSFileManagerObservable>(fileManager, delegate);
}

bool KTNSFileManagerObservable::canAccess(const QList<Url> &urls, Error *error) {
    const auto delegate = m_delegate.lock();
    return !delegate || std::all_of(urls.begin(), urls.end(),
                            [&](const Url &url) { return delegate->canAccessItemAtURL(this, url, error); });
}

template <typename Answer>
Answer KTNSFileManagerObservable::change(const QList<Url> &urls,
    const std::function<bool(Delegate &)> &should, const std::function<Answer()> &operation,
    const std::function<void(Delegate &)> &did, Error *error, const Progress &progress) {
    if (!canAccess(urls, error))
        return Answer();
    if (const auto delegate = m_delegate.lock(); delegate && !should(*delegate)) {
        fail(error, Error("KTNSFileManagerObservable", 0, localizedText("Cancel")));
        return Answer();
    }
    const Answer answer = operation();
    // Asked for again: a long operation neither keeps the delegate nor ends it on this thread.
    if (answer && progress->isComplete()) {
        if (const auto delegate = m_delegate.lock())
            did(*delegate);
    }
    return answer;
}

Url KTNSFileManagerObservable::doCreateDirectory(const Url &url, bool withIntermediateDirectories,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    return change<Url>(
        {url},
        [&](Delegate &delegate) {
            return delegate.shouldCreateDirectoryAtURL(this, url, withIntermediateDirectories, attributes);
        },
        [&] {
            return m_fileManager->urlForCreatingDirectoryAtURL(
                url, withIntermediateDirectories, attributes, error, progress);
        },
        [&](Delegate &delegate) {
            delegate.didCreateDirectoryAtURL(this, url, withIntermediateDirectories, attributes);
        },
        error, progress);
}

Url KTNSFileManagerObservable::createFile(const Url &url, const Url &contentsFromURL,
    const MappedFile &contents, const QVariantMap &attributes, Error *error, const Progress &progress) {
    return change<Url>(
        {url},
        [&](Delegate &delegate) {
            return delegate.shouldCreateFileAtURL(this, url, contentsFromURL, contents, attributes);
        },
        [&] {
            return contentsFromURL
                       ? m_fileManager->urlForCreatingFileAtURL(
                             url, contentsFromURL, attributes, error, progress)
                       : m_fileManager->urlForCreatingFileAtURL(url, contents, attributes, error, progress);
        },
        [&](Delegate &delegate) {
            delegate.didCreateFileAtURL(this, url, contentsFromURL, contents, attributes);
        },
        error, progress);
}

Url KTNSFileManagerObservable::doCreateFileWithContents(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    return createFile(url, {}, contents, attributes, error, progress);
}

Url KTNSFileManagerObservable::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    return createFile(url, contentsFromURL, {}, attributes, error, progress);
}

Url KTNSFileManagerObservable::doCopyItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    return change<Url>(
        {url, toURL}, [&](Delegate &delegate) { return delegate.shouldCopyItemAtURL(this, url, toURL); },
        [&] { return m_fileManager->urlForCopyingItemAtURL(url, toURL, error, progress); },
        [&](Delegate &delegate) { delegate.didCopyItemAtURL(this, url, toURL); }, error, progress);
}

Url KTNSFileManagerObservable::doMoveItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    return change<Url>(
        {url, toURL}, [&](Delegate &delegate) { return delegate.shouldMoveItemAtURL(this, url, toURL); },
        [&] { return m_fileManager->urlForMovingItemAtURL(url, toURL, error, progress); },
        [&](Delegate &delegate) { delegate.didMoveItemAtURL(this, url, toURL); }, error, progress);
}

bool KTNSFileManagerObservable::doRemoveItem(const Url &url, Error *error, const Progress &progress) {
    return change<bool>(
        {url}, [&](Delegate &delegate) { return delegate.shouldRemoveItemAtURL(this, url); },
        [&] { return m_fileManager->removeItemAtURL(url, error, progress); },
        [&](Delegate &delegate) { delegate.didRemoveItemAtURL(this, url); }, error, progress);
}

bool KTNSFileManagerObservable::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress) {
    return change<bool>(
        {ofItemAtURL},
        [&](Delegate &delegate) { return delegate.shouldSetAttributes(this, attributes, ofItemAtURL); },
        [&] { return m_fileManager->setAttributes(attributes, ofItemAtURL, error, progress); },
        [&](Delegate &delegate) { delegate.didSetAttributes(this, attributes, ofItemAtURL); }, error,
        progress);
}

std::optional<QStringList> KTNSFileManagerObservable::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
    if (!canAccess({url}, error))
        return std::nullopt;
    return m_fileManager->contentsOfDirectoryAtURL(url, error, contentsAttributes, progress);
}

QVariantMap KTNSFileManagerObservable::doAttributesOfItem(
    const Url &url, Error *error, const Progress &progress) {
    if (!canAccess({url}, error))
        return {};
    return m_fileManager->attributesOfItemAtURL(url, error, progress);
}

MappedFile KTNSFileManagerObservable::doContents(
    const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) {
    if (!canAccess({url}, error))
        return {};
    return m_fileManager->contentsAtURL(url, error, cacheAbsolutePath, progress);
}

bool KTNSFileManagerObservable::doFileExists(const Url &url, Error *error, const Progress &progress) {
    return canAccess({url}, error) && m_fileManager->fileExistsAtURL(url, error, progress);
}

QVariantMap KTNSFileManagerObservable::doAttributesOfFileSystem(
    const Url &url, Error *error, const Progress &progress) {
    return m_fileManager->attributesOfFileSystemForURL(url, error, progress);
}
