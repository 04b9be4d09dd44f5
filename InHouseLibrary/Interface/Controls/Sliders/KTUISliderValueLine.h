#pragma once

#include "Platform/Kernel/Object.h"

#include <QList>
#include <QWidget>

class Slider;

/// What a slider shows for the values from `value` up to the next entry's.
class KTUISliderValueLineEntry {
public:
    using Pointer = std::shared_ptr<KTUISliderValueLineEntry>;
    static Pointer entryWithValue(double value, std::shared_ptr<QWidget> view);

    double value = 0;
    std::shared_ptr<QWidget> view;
    /// The entry itself at the ends of the slider's range; null where the neighbour isn't known yet.
    std::weak_ptr<KTUISliderValueLineEntry> previousEntry, nextEntry;
};

/// Supplies what a slider shows above its thumb.
class KTUISliderDataSource {
public:
    using Entries = QList<KTUISliderValueLineEntry::Pointer>;
    /// Takes the new entries in the order asked for, and whether they stop short of the last value asked for.
    using Handler = std::function<void(const Entries &entries, bool stopsShort)>;

    virtual ~KTUISliderDataSource() = default;
    /// Asks for the entries from one value towards another, which may be lower. `nearest` is the closest one
    /// that is known already, or null. The handler is called once, on any thread. Answers what the request
    /// can be cancelled by.
    virtual std::shared_ptr<void> getValueLineEntries(Slider *slider, double fromValue, double toValue,
        const KTUISliderValueLineEntry::Pointer &nearest, Handler handler) = 0;
    virtual void cancelGettingValueLineEntries(Slider *slider, const std::shared_ptr<void> &reference) = 0;
};

/// The entries that a slider knows, and the request for those that it lacks. Main thread only.
class KTUISliderValueLine : public Object {
public:
    void init(Slider *slider, std::function<void()> changed);
    void setDataSource(std::weak_ptr<KTUISliderDataSource> dataSource) {
        m_dataSource = std::move(dataSource);
    }
    std::shared_ptr<KTUISliderDataSource> dataSource() const { return m_dataSource.lock(); }

    /// The view for a value, or the nearest one. `speed` is how fast the value changes, in its units for each
    /// second: entries are asked for as far ahead as a second goes. Without it, none are asked for.
    std::shared_ptr<QWidget> viewForValue(double value, const double *speed);
    void clear();

private:
    struct Request {
        double from = 0, to = 0;
        KTUISliderValueLineEntry::Pointer nearest;
    };
    qsizetype insertionIndex(double value) const;
    void request(double value, double speed, int direction, const KTUISliderValueLineEntry::Pointer &nearest);
    void receive(
        quint64 number, const Request &request, KTUISliderDataSource::Entries entries, bool stopsShort);
    void merge(KTUISliderDataSource::Entries entries);

    Slider *m_slider = nullptr;
    std::function<void()> m_changed;
    std::weak_ptr<KTUISliderDataSource> m_dataSource;
    KTUISliderDataSource::Entries m_entries;
    // The request that is under way has a number; 0 for none.
    quint64 m_firstNumber = 1, m_lastNumber = 0, m_running = 0;
    std::shared_ptr<void> m_reference;
    double m_lower = 0, m_upper = 0;
};
