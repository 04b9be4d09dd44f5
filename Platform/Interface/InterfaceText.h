#pragma once

#include <QString>

/// What the interface's own parts say: the library's text of that key.
QString interfaceText(const char *key);
