/*
 * Puts SONVERA_SOURCE, which must be a string literal, before a path.
 */
#include "Tests/Support/TestFiles.h"

QString sourceFile(const QString &path) {
    return QStringLiteral(SONVERA_SOURCE "/") + path;
}
