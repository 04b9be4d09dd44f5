#include "SonveraShared/Audio/AudioSessionAudioSource.h"

#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Values.h"

#include <algorithm>

namespace {
const QString titleKey = u"title"_s;
const QString portKey = u"portId"_s;
const QString dataSourceKey = u"dataSourceId"_s;

QString titleOf(const AudioPort &port, const std::optional<AudioDataSource> &dataSource) {
    if (port.type != AudioPortType::BuiltInMic && dataSource && !dataSource->name.isEmpty())
        return u"%1 - %2"_s.arg(port.name.isEmpty() ? u"?"_s : port.name, dataSource->name);
    return port.name;
}
} // namespace

void AudioSessionAudioSource::init(
    const QString &title, const QString &portID, std::optional<qint64> dataSourceID) {
    m_title = title;
    m_portID = portID;
    m_dataSourceID = dataSourceID;
}

void AudioSessionAudioSource::init(const AudioPort &port, const std::optional<AudioDataSource> &dataSource) {
    init(titleOf(port, dataSource), port.uid,
        dataSource ? std::optional(dataSource->id) : std::optional<qint64>());
}

AudioSessionAudioSource::List AudioSessionAudioSource::activeAudioSourcesForPorts(
    const QList<AudioPort> &ports) {
    List result;
    for (const AudioPort &port : ports) {
        const auto selected =
            std::ranges::find(port.dataSources, port.selectedDataSource, &AudioDataSource::id);
        result << make<AudioSessionAudioSource>(
            port, selected == port.dataSources.end() ? std::optional<AudioDataSource>() : *selected);
    }
    return result;
}

AudioSessionAudioSource::List AudioSessionAudioSource::audioSourcesForPorts(const QList<AudioPort> &ports) {
    List result;
    for (const AudioPort &port : ports)
        result << audioSourcesForPort(port);
    return result;
}

AudioSessionAudioSource::List AudioSessionAudioSource::audioSourcesForPort(const AudioPort &port) {
    if (port.dataSources.isEmpty())
        return {make<AudioSessionAudioSource>(port)};
    List result;
    for (const AudioDataSource &dataSource : port.dataSources)
        result << make<AudioSessionAudioSource>(port, dataSource);
    return result;
}

bool AudioSessionAudioSource::isEqual(const AudioSessionAudioSource &other) const {
    return m_portID == other.m_portID && m_dataSourceID == other.m_dataSourceID;
}

void AudioSessionAudioSource::encodeWith(ArchiveEncoder &encoder) const {
    if (!m_title.isNull())
        encoder.encode(m_title, titleKey);
    if (!m_portID.isNull())
        encoder.encode(m_portID, portKey);
    if (m_dataSourceID)
        encoder.encode(*m_dataSourceID, dataSourceKey);
}

bool AudioSessionAudioSource::initWith(ArchiveDecoder &decoder) {
    const QVariant title = decoder.decode(titleKey), port = decoder.decode(portKey),
                   dataSource = decoder.decode(dataSourceKey);
    if ((title.isValid() && !isText(title)) || (port.isValid() && !isText(port)) ||
        (dataSource.isValid() && !isNumber(dataSource)))
        return false;
    m_title = title.toString();
    m_portID = port.toString();
    if (dataSource.isValid())
        m_dataSourceID = dataSource.toLongLong();
    return true;
}

void registerAudioSourceClass() {
    ClassRegistry::shared().add(
        u"AudioSessionAudioSource"_s, [] { return make<AudioSessionAudioSource>(); }, Archivable::purpose);
}
