#pragma once

#include <QList>
#include <QRect>

class QWidget;

/// Lays widgets side by side from one end of `row` to the other, in their own sizes, with equal room between
/// them.
void layOutEvenly(const QList<QWidget *> &widgets, const QRect &row);
