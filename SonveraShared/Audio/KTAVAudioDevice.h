#pragma once

#include "Platform/AudioDevices/AudioSession.h"

inline const QString KTAVAudioDeviceErrorDomain = u"KTAVAudioDeviceErrorDomain"_s;
enum class KTAVAudioDeviceError {
    ActivationFailed = 1,
    /// The device didn't become the output in use.
    NotUsed = 2,
};

/// An input or output, or one of a port's data sources, that stays itself whatever is unplugged meanwhile.
///
/// Any thread may call.
class KTAVAudioDevice : public Object {
public:
    using Pointer = std::shared_ptr<KTAVAudioDevice>;
    /// What a device is for; one may be both.
    enum Type : unsigned { Input = 1, Output = 2 };

    // Of the shared manager.
    static void setupDevices();
    static QList<Pointer> devicesForType(unsigned type);
    static Pointer defaultDeviceForType(unsigned type);
    static Pointer deviceWithUniqueID(const QString &uniqueID);

    static QString uniqueIDForPort(const AudioPort &port, const std::optional<AudioDataSource> &dataSource);
    static QString localizedNameForPort(
        const AudioPort &port, const std::optional<AudioDataSource> &dataSource);
    /// Null for what is no device's identifier.
    static QString portUIDForDeviceUniqueID(const QString &uniqueID);
    /// 0 for a device without data source.
    static std::optional<qint64> dataSourceIDForDeviceUniqueID(const QString &uniqueID);

    void init(const std::shared_ptr<AudioSession> &session, const AudioPort &port,
        const std::optional<AudioDataSource> &dataSource, unsigned type);

    const QString &uniqueID() const { return m_uniqueID; }
    QString localizedName() const;
    AudioPort port() const;
    const std::optional<AudioDataSource> &dataSource() const { return m_dataSource; }
    unsigned type() const { return m_type; }
    bool isConnected() const { return m_isConnected; }
    /// For which types it is the one that the session uses now.
    unsigned defaultDeviceForType() const {
        return (isActive(Input) ? Input : 0) | (isActive(Output) ? Output : 0);
    }
    /// 0 for what is no input.
    int numberOfInputChannels() const { return m_inputChannels; }
    int numberOfOutputChannels() const { return m_outputChannels; }

    /// Whether the session uses it, for each of the types.
    bool isActive(unsigned type) const;
    /// Makes the session use it, as an input or as an output. Inputs only while the session records.
    bool activate(Type type, Error *error = nullptr);

private:
    friend class KTAVAudioDeviceManager;
    void update(const AudioPort &port, unsigned type);
    bool useInput(Error *error);
    bool useOutput(Error *error);
    bool isCurrentPort(Type type) const;

    std::shared_ptr<AudioSession> m_session;
    QString m_uniqueID;
    AudioPort m_port;
    std::optional<AudioDataSource> m_dataSource;
    std::atomic<int> m_inputChannels = 0, m_outputChannels = 0;
    std::atomic<unsigned> m_type = 0;
    std::atomic<bool> m_isConnected = false;
};
