#pragma once

#include "SonveraShared/Model/RecordingList.h"

#include <QWidget>

class RoundButton;
class TextLine;

/// What stands in place of a memo: that none is chosen, or, while there are none at all, how to get one.
class EmptyDetailView : public QWidget {
public:
    explicit EmptyDetailView(const RecordingList::Pointer &list, QWidget *parent = nullptr);

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void showState();

    const RecordingList::Pointer m_list;
    RoundButton *const m_record;
    TextLine *const m_title, *const m_text;
};
