#pragma once

#include <QPointer>
#include <QWidget>

/// Puts `newView`, which may be null, into `owner` in the place of `view`, which is deleted. Answers whether
/// it is another one.
inline bool replaceOwnedView(QPointer<QWidget> &view, QWidget *newView, QWidget *owner) {
    if (view == newView)
        return false;
    delete view;
    view = newView;
    if (newView) {
        newView->setParent(owner);
        newView->show();
    }
    return true;
}
