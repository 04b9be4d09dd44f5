#pragma once

#include <QStringView>

/// Whoever observes this key of an object is told once, while it ends. Weak pointers to it are null by then;
/// of the object itself only the address may be used.
inline constexpr QStringView ObjectEndKey = u"dealloc";
