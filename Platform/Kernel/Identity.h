#pragma once

#include <QString>

/// Who this program is, to its user, to the system and in stored data.
namespace Identity {
inline const QString name = u"Sonvera"_s;
inline const QString bundleIdentifier = u"com.vexmora.Sonvera2"_s;
inline const QString version = QStringLiteral(SONVERA_VERSION);
} // namespace Identity
