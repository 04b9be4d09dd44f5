#pragma once

/// Makes known the objects that are shared with the watch, and its files as a store.
void registerWatchClasses();
