#pragma once

#include <QString>

#include <memory>

/// A name in the recordings folders that this process has given to one memo, whether its file exists yet or
/// not. Others may take it when the last copy goes.
using ReservedFileName = std::shared_ptr<const QString>;

/// Null when somebody has it. Any thread may ask; either Unicode form is the same name.
ReservedFileName reserveFileName(const QString &name);

// Names that the listed memos have keep out new ones, also while their folder can't be reached. A name counts
// as often as it was noted.
void noteFileNameOfMemo(const QString &name);
void forgetFileNameOfMemo(const QString &name);
bool isFileNameOfMemo(const QString &name);
