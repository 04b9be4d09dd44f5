#include "InHouseLibrary/Interface/Lists/KTUIObservingTableView.h"

#include "InHouseLibrary/Interface/Lists/ArrayDifference.h"
#include "Platform/Kernel/MainLoop.h"

namespace {
/// More changes than that at once aren't followed by the eye.
constexpr qsizetype AnimatedChanges = 9;
} // namespace

/// What the observed object has told of itself, shared with the threads on which it does.
struct KTUIObservingTableView::Newest {
    Newest(const QString &key, const ObjectPointer &object)
        : key(key)
        , object(object) {}

    const QString key;
    const std::weak_ptr<Object> object;

    std::mutex mutex;
    // Guarded by the mutex.
    quint64 lastNotice = 0, lastArray = 0;
    /// Nothing when the latest change was made on the main thread, where it can still be read.
    std::optional<QVariantList> array;
    bool isPosted = false;

    /// True when the main thread isn't on its way yet.
    bool note(Object &changed) {
        quint64 notice = 0;
        {
            const std::lock_guard lock(mutex);
            notice = ++lastNotice;
        }
        // Whoever comes later sees at least as much, so that the last one to ask has the newest array.
        std::optional<QVariantList> current;
        if (!MainLoop::shared().isMainThread())
            current = changed.valueForKey(key).toList();
        const std::lock_guard lock(mutex);
        if (notice > lastArray) {
            lastArray = notice;
            array.swap(current);
        }
        return !std::exchange(isPosted, true);
    }
    QVariantList take() {
        std::optional<QVariantList> current;
        {
            const std::lock_guard lock(mutex);
            isPosted = false;
            current = array;
        }
        if (current)
            return *current;
        const auto source = object.lock();
        return source ? source->valueForKey(key).toList() : QVariantList();
    }
};

void KTUIObservingTableView::displayArrayForKeyPath(const QString &key, const ObjectPointer &object) {
    m_observation.end();
    m_object = object;
    m_newest = std::make_shared<Newest>(key, object);
    if (object) {
        const auto show = whileAlive(this, [newest = m_newest](auto &screen) {
            if (screen.m_newest == newest)
                screen.showNewestElements();
        });
        m_observation =
            object->observe(key, [newest = m_newest, show, source = object.get()](const Change &) {
                if (newest->note(*source))
                    MainLoop::shared().post(show);
            });
    }
    showNewestElements();
}

void KTUIObservingTableView::showNewestElements() {
    QVariantList newest = m_newest ? m_newest->take() : QVariantList();
    if (newest == m_elements)
        return;
    m_elements.swap(newest);
    elementsDidChange();
    updateRows();
}

void KTUIObservingTableView::updateRows() {
    QVariantList before = wantedRows();
    before.swap(m_rows);
    if (!isViewLoaded())
        return;
    const ArrayDifference difference(before, m_rows);
    if (difference.count() == 0)
        return;
    const auto paths = [](const std::vector<int> &rows) {
        IndexPaths result;
        for (int row : rows)
            result << IndexPath{0, row};
        return result;
    };
    auto *table = tableView();
    table->performUpdates(
        [&] {
            table->deleteRows(paths(difference.removed));
            table->insertRows(paths(difference.inserted));
            for (const auto &[from, to] : difference.moved)
                table->moveRow({0, from}, {0, to});
        },
        isViewInWindow() && difference.count() <= AnimatedChanges);
    rowsDidChange();
}

IndexPath KTUIObservingTableView::indexPathOfElement(const QVariant &element) const {
    const qsizetype row = m_rows.indexOf(element);
    return row < 0 ? IndexPath() : IndexPath{0, int(row)};
}
