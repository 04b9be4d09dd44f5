#pragma once

#include <QByteArray>

/// What the Python program `code` writes when it is given `input`. A program that fails fails the test too.
QByteArray runPython(const QByteArray &code, const QByteArray &input = {});
