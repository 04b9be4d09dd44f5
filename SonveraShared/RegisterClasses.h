#pragma once

/// Makes the library's classes known to archives and to whoever asks for them by name. Called once, at start.
void registerSharedClasses();
