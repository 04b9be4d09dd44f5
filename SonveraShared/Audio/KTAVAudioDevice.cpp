/*
 * Turns a session's ports and their data sources into devices with lasting identifiers, and makes
 * the session use one on request. The static calls go to the shared manager, which creates the
 * devices and refreshes them through update(). Whether a device is in use isn't stored but read
 * from the session's current route on each question. Activation first moves the route to the
 * device's port, then picks its data source, and reports one error for the step that failed.
 */
#include "SonveraShared/Audio/KTAVAudioDevice.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/Format.h"
#include "SonveraShared/Audio/KTAVAudioDeviceManager.h"

namespace {
// The heap object is never deleted, so the logger can still be used while other statics are
// destroyed at exit.
const std::shared_ptr<KTNSLogger> &logger() {
    static const auto &logger = *new std::shared_ptr<KTNSLogger>(
        KTNSLogger::loggerForIdentifier(u"KTAVFramework"_s)->loggerWithSubCategory(u"KTAVAudioDevice"_s));
    return logger;
}

QString nameOf(KTAVAudioDevice::Type type) {
    return type == KTAVAudioDevice::Input ? u"input"_s : u"output"_s;
}

Error errorFor(KTAVAudioDeviceError code, const QString &description) {
    return Error(KTAVAudioDeviceErrorDomain, int(code), description);
}

/// The two parts of an identifier.
std::optional<std::pair<QString, QString>> split(const QString &uniqueID) {
    const QStringList parts = uniqueID.split(u' ');
    // An identifier without data source ends in a space, which still gives two parts, the second
    // one empty. Any other count means that the text isn't an identifier.
    if (parts.size() != 2)
        return {};
    const auto decoded = [](QString part) { return part.replace(u"%20"_s, u" "_s); };
    return std::pair(decoded(parts[0]), decoded(parts[1]));
}
} // namespace

void KTAVAudioDevice::setupDevices() {
    KTAVAudioDeviceManager::sharedManager()->setupDevices();
}

QList<KTAVAudioDevice::Pointer> KTAVAudioDevice::devicesForType(unsigned type) {
    return KTAVAudioDeviceManager::sharedManager()->devicesForType(type);
}

KTAVAudioDevice::Pointer KTAVAudioDevice::defaultDeviceForType(unsigned type) {
    return KTAVAudioDeviceManager::sharedManager()->defaultDeviceForType(type);
}

KTAVAudioDevice::Pointer KTAVAudioDevice::deviceWithUniqueID(const QString &uniqueID) {
    return KTAVAudioDeviceManager::sharedManager()->deviceWithUniqueID(uniqueID);
}

QString KTAVAudioDevice::uniqueIDForPort(
    const AudioPort &port, const std::optional<AudioDataSource> &dataSource) {
    // replace() works in place and so needs a copy. With the uid "USB Mic", data source 3 gives
    // "USB%20Mic 3" and none gives "USB%20Mic " with the space kept, so that split() finds its two
    // parts either way.
    return QString(port.uid).replace(u" "_s, u"%20"_s) + u' ' +
           (dataSource ? QString::number(dataSource->id) : QString());
}

QString KTAVAudioDevice::localizedNameForPort(
    const AudioPort &port, const std::optional<AudioDataSource> &dataSource) {
    // One arg() call puts in both names, so a "%2" within the port's name stays as it is.
    return dataSource ? u"%1 - %2"_s.arg(port.name.isEmpty() ? u"?"_s : port.name, dataSource->name)
                      : port.name;
}

QString KTAVAudioDevice::portUIDForDeviceUniqueID(const QString &uniqueID) {
    const auto parts = split(uniqueID);
    return parts ? parts->first : QString();
}

std::optional<qint64> KTAVAudioDevice::dataSourceIDForDeviceUniqueID(const QString &uniqueID) {
    const auto parts = split(uniqueID);
    return parts ? std::optional(parts->second.toLongLong()) : std::nullopt;
}

// The session, data source and identifier don't change after this, so they are read without the
// lock. The device counts as not connected until the manager marks it.
void KTAVAudioDevice::init(const std::shared_ptr<AudioSession> &session, const AudioPort &port,
    const std::optional<AudioDataSource> &dataSource, unsigned type) {
    m_session = session;
    m_dataSource = dataSource;
    m_uniqueID = uniqueIDForPort(port, dataSource);
    update(port, type);
}

void KTAVAudioDevice::update(const AudioPort &port, unsigned type) {
    const std::lock_guard lock(monitor());
    m_port = port;
    // Types add up: a port found as input and then as output goes from 1 to 3. Each pass sets just
    // its own channel count, so the second doesn't overwrite the first.
    m_type = m_type | type;
    if (type & Input)
        m_inputChannels = port.channels;
    if (type & Output)
        m_outputChannels = port.channels;
}

AudioPort KTAVAudioDevice::port() const {
    const std::lock_guard lock(monitor());
    return m_port;
}

QString KTAVAudioDevice::localizedName() const {
    return localizedNameForPort(port(), m_dataSource);
}

bool KTAVAudioDevice::isCurrentPort(Type type) const {
    // The local route keeps the list alive that the reference below points into. Only its first
    // port counts as current.
    const AudioRoute route = m_session->currentRoute();
    const QList<AudioPort> &ports = type == Input ? route.inputs : route.outputs;
    return !ports.isEmpty() && ports.first().uid == port().uid;
}

bool KTAVAudioDevice::isActive(unsigned type) const {
    const auto isUsed = [&](Type one) {
        // A type that wasn't asked about passes, so Input | Output needs both. The final check
        // keeps 0 from passing for that reason.
        if (!(type & one))
            return true;
        const auto current = one == Input ? m_session->inputDataSource() : m_session->outputDataSource();
        // Both must lack a data source or both have the same one; a device without any isn't
        // active while the session reports one.
        return isCurrentPort(one) && current.has_value() == m_dataSource.has_value() &&
               (!current || current->id == m_dataSource->id);
    };
    return type & (Input | Output) && isUsed(Input) && isUsed(Output);
}

bool KTAVAudioDevice::activate(Type type, Error *error) {
    const QString kind = nameOf(type), name = localizedName();
    logger()->debug("Activating %@ device %@ (%@)", kind, name, m_uniqueID);
    Error failure;
    // A port already in use is left alone, so a change between two of its data sources skips the
    // routing. The setters below name no port, which is why the port has to come first.
    bool isDone = isCurrentPort(type) || (type == Input ? useInput(&failure) : useOutput(&failure));
    if (isDone && m_dataSource && !isActive(type)) {
        logger()->debug("Setting data source to %@ (%@)", m_dataSource->name, m_dataSource->id);
        isDone = type == Input ? m_session->setInputDataSource(m_dataSource->id, &failure)
                               : m_session->setOutputDataSource(m_dataSource->id, &failure);
    }
    if (isDone)
        return true;
    // The steps can fail without an error, as useInput() does for a device that isn't connected. A
    // more exact error is kept.
    if (!failure)
        failure = errorFor(KTAVAudioDeviceError::ActivationFailed,
            format(localizedText(u"Error-FailedActivatingDevice"_s), name));
    logger()->debug(
        "Failed to activate %@ device %@ (%@): %@", kind, name, m_uniqueID, failure.localizedDescription());
    return fail(error, failure);
}

bool KTAVAudioDevice::useInput(Error *error) {
    const AudioPort port = this->port();
    const unsigned options = m_session->categoryOptions();
    // Has to precede the choice of port. The present options are passed along, as setCategory()
    // takes the whole set.
    if (port.type == AudioPortType::BluetoothHFP && !(options & AudioCategoryOption::AllowBluetooth) &&
        m_session->category() == AudioCategory::PlayAndRecord) {
        logger()->debug("Enabling Bluetooth HFP");
        if (!m_session->setCategory(
                AudioCategory::PlayAndRecord, options | AudioCategoryOption::AllowBluetooth, error))
            return false;
    }
    logger()->debug("Setting preferred input port to %@ (%@)", port.name, port.uid);
    // A device that is gone has a better explanation than that there's no such device.
    return m_isConnected && m_session->setPreferredInput(port.uid, error) && isCurrentPort(Input);
}

bool KTAVAudioDevice::useOutput(Error *error) {
    const AudioPort port = this->port();
    const bool isSpeaker = port.type == AudioPortType::BuiltInSpeaker;
    logger()->debug("Setting preferred output port to %@ (%@)", port.name, port.uid);
    // The order counts: an override to the speaker is lifted before another port is preferred, and
    // the route is checked last, since an accepted preference alone doesn't prove that the port is
    // used.
    if (m_isConnected && (isSpeaker || m_session->overrideOutputToSpeaker(false, error)) &&
        m_session->setPreferredOutput(port.uid, error) && isCurrentPort(Output))
        return true;
    // The pointer mustn't be null here; activate() passes its own local error.
    if (*error)
        return false;
    const QList<AudioPort> used = m_session->currentRoute().outputs;
    const QString name = localizedName();
    const bool isBuiltIn = isSpeaker || port.type == AudioPortType::BuiltInReceiver;
    return fail(error, errorFor(KTAVAudioDeviceError::NotUsed,
                           isBuiltIn && !used.isEmpty()
                               ? format(localizedText(u"Error-DisconnectDeviceToActivateDevice"_s),
                                     localizedNameForPort(used.first(), m_session->outputDataSource()), name)
                               : format(localizedText(u"Error-DeviceNeedsReconnecting"_s), name)));
}
