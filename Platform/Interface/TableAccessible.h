#pragma once

#include <QAccessible>

class QObject;
class TableView;

/// What a screen reader sees of a table and its cells; null for other objects.
QAccessibleInterface *makeTableInterface(QObject *object);
/// After rows have gone, with what they stood for.
void forgetGoneRows(TableView *table);
