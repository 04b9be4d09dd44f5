#pragma once

#include "SonveraShared/Model/Editing/EditList.h"

#include <QStringList>
#include <QVariantMap>

struct RecordingRow;

// The keys of a memo's values that its file has, or should have. The database notes by their order which ones
// it lacks: new ones come last.

const QStringList &infoKeys();
/// Those among them that the sound itself tells.
const QStringList &audioKeys();
/// Beside them: how long the sound of the file alone is, whatever parts the memo has.
inline const QString ownFileDurationKey = QStringLiteral("ownFileDuration");

/// Those of the right kind. The uid and the edit list stay, since others may have that uid and those files.
void takeValues(const QVariantMap &values, RecordingRow &row);
/// The recordings folder may have been moved, or have been another device's: files that aren't where the list
/// says are looked for where it is now.
EditList inPresentFolder(EditList editList);
