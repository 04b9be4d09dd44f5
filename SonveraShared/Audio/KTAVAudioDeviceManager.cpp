/*
 * Keeps a lasting list of devices and compares it with the session's ports whenever these may have
 * changed. The first request for the list starts the observations and fills it; later changes run
 * the same comparison. Differences are gathered under the lock and posted on the main thread once
 * it is released. Lookups go through a copy of the list, so they question the devices without
 * holding the manager's lock.
 */
#include "SonveraShared/Audio/KTAVAudioDeviceManager.h"

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"

#include <algorithm>

using Pointer = KTAVAudioDevice::Pointer;

namespace {
const std::shared_ptr<KTNSLogger> &logger() {
    static const auto &logger =
        *new std::shared_ptr<KTNSLogger>(KTNSLogger::loggerForIdentifier(u"KTAVFramework"_s)
                                             ->loggerWithSubCategory(u"KTAVAudioDeviceManager"_s));
    return logger;
}

void post(const QString &name, const QList<Pointer> &devices) {
    for (const Pointer &device : devices)
        NotificationCenter::defaultCenter().post(name, device);
}
} // namespace

const std::shared_ptr<KTAVAudioDeviceManager> &KTAVAudioDeviceManager::sharedManager() {
    static const auto &manager =
        *new std::shared_ptr<KTAVAudioDeviceManager>(::make<KTAVAudioDeviceManager>());
    return manager;
}

void KTAVAudioDeviceManager::init(const std::shared_ptr<AudioSession> &session) {
    m_session = session;
}

void KTAVAudioDeviceManager::listen() {
    {
        const std::lock_guard lock(monitor());
        // Only the first call gets past this; further observers would repeat the comparison for
        // every change.
        if (std::exchange(m_isListening, true))
            return;
        logger()->debug("Starting to listen for devices");
        const auto update = whileAlive(this, &KTAVAudioDeviceManager::setupDevices);
        for (const QString &key : {u"inputDataSources"_s, u"outputDataSources"_s})
            m_observations.push_back(m_session->observe(key, update));
        // Told whenever a port comes or goes.
        m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
            AudioSession::RouteChangeNotification, update, m_session));
    }
    // Comes after the observers are in place, so a change in between isn't missed, and outside the
    // lock, since it may post notifications right away.
    setupDevices();
}

void KTAVAudioDeviceManager::setupDevices() {
    QList<Pointer> connected, disconnected;
    {
        const std::lock_guard lock(monitor());
        QList<Pointer> present;
        const auto note = [&](const AudioPort &port, const std::optional<AudioDataSource> &dataSource,
                              unsigned type) {
            const QString uniqueID = KTAVAudioDevice::uniqueIDForPort(port, dataSource);
            // A port that is both input and output comes by twice with one identifier. The second
            // pass finds the device made in the first and adds its type, instead of listing it
            // twice.
            const auto known = std::ranges::find(m_devices, uniqueID, &KTAVAudioDevice::uniqueID);
            if (known != m_devices.end()) {
                (*known)->update(port, type);
                present << *known;
            } else {
                present << ::make<KTAVAudioDevice>(m_session, port, dataSource, type);
                m_devices << present.last();
            }
        };
        for (const auto &[direction, type] :
            {std::pair(AudioDevices::Direction::Input, KTAVAudioDevice::Input),
                {AudioDevices::Direction::Output, KTAVAudioDevice::Output}}) {
            for (const AudioPort &port : m_session->ports(direction)) {
                // A port with data sources is listed only through them: three of them make three
                // devices, and none for the port itself.
                if (port.dataSources.isEmpty())
                    note(port, {}, type);
                for (const AudioDataSource &dataSource : port.dataSources)
                    note(port, dataSource, type);
            }
        }
        for (const Pointer &device : m_devices) {
            const bool isPresent = present.contains(device);
            // exchange() answers the former state, so only changes are collected. A new device
            // starts as not connected and is therefore announced the first time.
            if (device->m_isConnected.exchange(isPresent) != isPresent)
                (isPresent ? connected : disconnected) << device;
        }
        logDefaultDevices();
    }
    // Holds copies of the lists, as it may run after this method has returned.
    const auto tell = [connected, disconnected] {
        post(KTAVAudioDeviceWasConnectedNotification, connected);
        post(KTAVAudioDeviceWasDisconnectedNotification, disconnected);
    };
    // On the main thread observers hear of it before this returns; elsewhere the caller may go on
    // first.
    if (MainLoop::shared().isMainThread())
        tell();
    else
        MainLoop::shared().post(tell);
}

// The caller holds the lock. A type that loses its device keeps the last entry, so the same device
// coming back isn't logged again.
void KTAVAudioDeviceManager::logDefaultDevices() {
    for (const Pointer &device : m_devices) {
        for (const auto type : {KTAVAudioDevice::Input, KTAVAudioDevice::Output}) {
            if (m_loggedDefaults.value(type) == device || !device->isActive(type))
                continue;
            m_loggedDefaults[type] = device;
            logger()->debug("Default %@ device changed to %@ (%@)",
                type == KTAVAudioDevice::Input ? "input" : "output", device->localizedName(),
                device->uniqueID());
        }
    }
}

QList<Pointer> KTAVAudioDeviceManager::devices() {
    listen();
    // The copy is made under the lock and can be walked through while the list grows.
    const std::lock_guard lock(monitor());
    return m_devices;
}

QList<Pointer> KTAVAudioDeviceManager::devicesForType(unsigned type) {
    QList<Pointer> result = devices();
    // The type is a set of bits: 3 keeps whatever is an input or an output, connected or not.
    result.removeIf([&](const Pointer &device) { return !(device->type() & type); });
    return result;
}

Pointer KTAVAudioDeviceManager::defaultDeviceForType(unsigned type) {
    for (const Pointer &device : devices()) {
        // With both bits set, the first device in the list that is in use for either is answered.
        if (device->defaultDeviceForType() & type)
            return device;
    }
    return nullptr;
}

Pointer KTAVAudioDeviceManager::deviceWithUniqueID(const QString &uniqueID) {
    for (const Pointer &device : devices()) {
        if (device->uniqueID() == uniqueID)
            return device;
    }
    return nullptr;
}
