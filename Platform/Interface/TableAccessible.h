#pragma once

#include <QAccessible>

class QObject;

/// What a screen reader sees of a table and its cells; null for other objects.
QAccessibleInterface *makeTableInterface(QObject *object);
