#pragma once

#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

class RootViewControllerManager;
class Stage;

/// Memos to draw screens with, and a coordinator that records them from simulated devices. Their files don't
/// exist.
struct SampleMemos {
    /// Made at the first call, for all scenes. Nothing is loaded, and the settings are those of a first
    /// start.
    static SampleMemos &fresh();

    Recording::Pointer memoTitled(const QString &title) const;
    /// With six bookmarks.
    Recording::Pointer interview() const { return memoTitled(u"Interview with Marta Olsen"_s); }
    /// A memo without sound, in the list.
    Recording::Pointer addNewMemo(const QString &title) const;
    /// The program's window with them.
    RootViewControllerManager &showWindow(Stage &stage) const;

    /// How loud the microphone hears somebody, from 0 to 1; 0.4 at first.
    float loudness = 0.4f;
    std::shared_ptr<SimulatedAudioDevices> devices;
    RecordingList::Pointer list;
    RecordingAudioManager::Pointer coordinator;
};
