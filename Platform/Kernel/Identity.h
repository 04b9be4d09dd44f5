#pragma once

#include <QString>

/// Who this program is, to its user, to the system and in stored data.
namespace Identity {
inline const QString name = QStringLiteral("Sonvera");
inline const QString bundleIdentifier = QStringLiteral("com.vexmora.Sonvera2");
inline const QString version = QStringLiteral(SONVERA_VERSION);
} // namespace Identity
