#pragma once

#include "Platform/Interface/TableViewCell.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/Recording.h"

class KTUITimeSelectionSlider;
class PlaySlider;

/// A part of a memo that is to be merged with others. Positions are seconds of the memo.
class RecordingPortion : public Object {
public:
    using Pointer = std::shared_ptr<RecordingPortion>;
    /// In seconds. Less can't be heard.
    static constexpr double Shortest = 0.1;

    /// All of it.
    void init(const Recording::Pointer &memo);
    /// Without sound, since its ends were moved together.
    bool isEmpty() const { return recording->duration() > 0 && end - start < Shortest; }
    /// Both sides of it would have sound.
    bool canBeSplitAt(double place) const { return place - start >= Shortest && end - place >= Shortest; }

    Recording::Pointer recording;
    double start = 0, end = 0;
    /// Where listening to it goes on.
    double position = 0;
};

/// Shows one part and lets the user move its ends. While it has the play controls, it's filled with the
/// accent and shows the position, too.
class RecordingSelectionTableViewCell : public TableViewCell {
public:
    enum class Change { Ends, Position };

    RecordingSelectionTableViewCell();

    const RecordingPortion::Pointer &portion() const { return m_portion; }
    /// What the user changes goes into it at once.
    void setPortion(const RecordingPortion::Pointer &portion);
    /// After it was changed elsewhere.
    void showPortion();
    void setChanged(std::function<void(Change)> changed) { m_changed = std::move(changed); }
    bool isPlayControls() const { return m_hasPlayControls; }
    void setPlayControls(bool hasControls);
    /// Without it, the memo's length stands in place of the slider.
    void setPortionSelectionEnabled(bool isEnabled);

    KTUITimeSelectionSlider *timeSelectionSlider() const { return m_selectionSlider; }
    PlaySlider *playSlider() const { return m_playSlider; }

    void prepareForReuse() override;

protected:
    void layoutContent(const QRect &content) override;
    void paintContent(QPainter &painter, const QRect &content) override;

private:
    /// A touch anywhere on the row chooses it before it does anything else.
    void choose();
    void placePlaySlider();

    RecordingPortion::Pointer m_portion;
    std::function<void(Change)> m_changed;
    KTUITimeSelectionSlider *const m_selectionSlider;
    PlaySlider *const m_playSlider;
    Timer m_playSliderDisplay;
    bool m_hasPlayControls = false, m_isPortionSelectionEnabled = true, m_isShowing = false;
};
