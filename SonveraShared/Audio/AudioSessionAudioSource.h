#pragma once

#include "Platform/AudioDevices/AudioPort.h"
#include "Platform/Formats/KeyedArchive.h"

/// Where sound comes from or goes to, as the user chooses it and a setting keeps it. Doesn't change.
class AudioSessionAudioSource : public Object, public Archivable {
public:
    using Pointer = std::shared_ptr<AudioSessionAudioSource>;
    using List = QList<Pointer>;

    void init() {}
    void init(const QString &title, const QString &portID, std::optional<qint64> dataSourceID = {});
    void init(const AudioPort &port, const std::optional<AudioDataSource> &dataSource = {});

    /// For each port the one in use.
    static List activeAudioSourcesForPorts(const QList<AudioPort> &ports);
    /// For each port all that it has.
    static List audioSourcesForPorts(const QList<AudioPort> &ports);
    static List audioSourcesForPort(const AudioPort &port);

    const QString &title() const { return m_title; }
    const QString &portID() const { return m_portID; }
    /// Nothing for a port that is one as a whole.
    std::optional<qint64> dataSourceID() const { return m_dataSourceID; }
    /// Whatever the title.
    bool isEqual(const AudioSessionAudioSource &other) const;

    QString archivedClassName() const override { return u"AudioSessionAudioSource"_s; }
    void encodeWith(ArchiveEncoder &encoder) const override;
    bool initWith(ArchiveDecoder &decoder) override;

private:
    QString m_title, m_portID;
    std::optional<qint64> m_dataSourceID;
};

void registerAudioSourceClass();
