#pragma once

#include <QString>

/// A file of the source tree, by its path from the top.
QString sourceFile(const QString &path);
