#pragma once

#include <QString>

/// The text of a new memo's title or a new bookmark, with the placeholders of the user's format filled in for
/// this moment.
QString titleFromFormat(const QString &format);
/// That of new memos' titles, as the user has set it. Never gives an empty title: nobody could tell such
/// memos apart.
QString defaultTitleFormat();
QString defaultTitle();
/// Whether each title gets another number by itself.
bool countsMemos(QString format);
/// Whether titles tell the time of day.
bool tellsTime(QString format);
