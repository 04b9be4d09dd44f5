#include "Sonvera/Import/ArrivingMemos.h"

#include "SonveraShared/Model/Files/MemoFile.h"

const QString ArrivingMemos::memosKey = u"memos"_s;

void ArrivingMemo::init(const QString &fileName, const KTNSProgress::Pointer &fileProgress) {
    title = titleForFileName(fileName);
    progress = fileProgress;
}

const std::shared_ptr<ArrivingMemos> &ArrivingMemos::shared() {
    static const auto memos = make<ArrivingMemos>();
    return memos;
}

QVariantList ArrivingMemos::memos() const {
    const std::lock_guard lock(monitor());
    QVariantList memos;
    for (const auto &[number, memo] : m_memos)
        memos << variantOf(memo);
    return memos;
}

QVariant ArrivingMemos::valueForKey(const QString &key) const {
    return key == memosKey ? QVariant(memos()) : Object::valueForKey(key);
}

void ArrivingMemos::add(const QList<std::shared_ptr<ArrivingMemo>> &memos) {
    ChangeScope change(this, memosKey);
    const std::lock_guard lock(monitor());
    for (const auto &memo : memos) {
        memo->number = ++m_lastNumber;
        m_memos.emplace(memo->number, memo);
    }
}

void ArrivingMemos::remove(const std::shared_ptr<ArrivingMemo> &memo) {
    // Its row may still follow it.
    if (!memo->progress->isStopped())
        memo->progress->setProgressFinishedWithError();
    const auto isThere = [&] {
        const std::lock_guard lock(monitor());
        return m_memos.contains(memo->number);
    };
    if (!isThere())
        return;
    ChangeScope change(this, memosKey);
    const std::lock_guard lock(monitor());
    m_memos.erase(memo->number);
}
