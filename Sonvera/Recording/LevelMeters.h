#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

#include <QWidget>

/// One level meter for each channel, above each other: strokes up to the average, and one for the peak.
///
/// While it is seen, it asks for the levels 30 times a second. Its rows share the height that it is given.
class LevelMeters : public QWidget {
public:
    enum class Size {
        Large, ///< Leaves 6 pixels above and below the rows, where the mark stands out.
        Small,
    };
    /// Of one channel, in decibels.
    struct Level {
        float average, peak;
    };
    using Source = std::function<QList<Level>()>;

    explicit LevelMeters(Size size, QWidget *parent = nullptr);
    ~LevelMeters() override;

    /// Without one, all strokes are empty.
    void setSource(Source source);
    /// What the coordinator records.
    static Source sourceOf(const RecordingAudioManager::Pointer &coordinator);
    /// A line across all rows, at a place from 0 to 1 of the scale; nothing for none.
    void setMark(std::optional<double> place);

    QSize sizeHint() const override;

protected:
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    class Row;
    class Mark;
    void follow();
    void showLevels();
    void setRowCount(qsizetype count);
    void layOut();

    const Size m_size;
    Source m_source;
    std::vector<Row *> m_rows;
    Mark *m_mark;
    std::optional<double> m_markPlace;
    Timer m_timer;
};
