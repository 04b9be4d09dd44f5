#pragma once

#include <QString>

/// The text of a new memo's title or a new bookmark, with the placeholders of the user's format filled in for
/// this moment.
QString titleFromFormat(const QString &format);
/// Whether each title gets another number by itself.
bool countsMemos(QString format);
/// A new memo's, as the user has set it. Never empty: nobody could tell such memos apart.
QString defaultTitle();
