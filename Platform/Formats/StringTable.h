#pragma once

#include <QByteArray>
#include <QHash>
#include <QString>

/// Reads a table of texts: lines of the form "key" = "text"; with C comments and the escapes \" \\ \n \t \r
/// \UXXXX. What can't be read ends the table there; `errorLine` then gets the line's number, else 0.
QHash<QString, QString> readStringTable(const QByteArray &contents, int *errorLine = nullptr);
