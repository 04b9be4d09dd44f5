#pragma once

/// The libraries that read and write sound come with their first use, which takes a moment. Gets them
/// beforehand, on a thread that may wait.
void loadAudioLibraries();
