#include "Platform/Linux/MediaControls.h"

#include "Platform/Kernel/Identity.h"
#include "Platform/Linux/DBusSignal.h"

#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusVariant>
#include <QDBusVirtualObject>

#include <cmath>

namespace {
const QString objectPath = u"/org/mpris/MediaPlayer2"_s;
const QString rootInterface = u"org.mpris.MediaPlayer2"_s;
const QString playerInterface = u"org.mpris.MediaPlayer2.Player"_s;
const QString propertiesInterface = u"org.freedesktop.DBus.Properties"_s;

const QString description = QStringLiteral(R"(
<interface name="org.mpris.MediaPlayer2">
  <method name="Raise"/><method name="Quit"/>
  <property name="CanQuit" type="b" access="read"/><property name="CanRaise" type="b" access="read"/>
  <property name="HasTrackList" type="b" access="read"/><property name="Identity" type="s" access="read"/>
  <property name="DesktopEntry" type="s" access="read"/>
  <property name="SupportedUriSchemes" type="as" access="read"/>
  <property name="SupportedMimeTypes" type="as" access="read"/>
</interface>
<interface name="org.mpris.MediaPlayer2.Player">
  <method name="Next"/><method name="Previous"/><method name="Pause"/><method name="PlayPause"/>
  <method name="Stop"/><method name="Play"/>
  <method name="Seek"><arg direction="in" name="Offset" type="x"/></method>
  <method name="SetPosition">
    <arg direction="in" name="TrackId" type="o"/><arg direction="in" name="Position" type="x"/>
  </method>
  <method name="OpenUri"><arg direction="in" name="Uri" type="s"/></method>
  <signal name="Seeked"><arg name="Position" type="x"/></signal>
  <property name="PlaybackStatus" type="s" access="read"/><property name="Rate" type="d" access="readwrite"/>
  <property name="Metadata" type="a{sv}" access="read"/><property name="Volume" type="d" access="readwrite"/>
  <property name="Position" type="x" access="read"/><property name="MinimumRate" type="d" access="read"/>
  <property name="MaximumRate" type="d" access="read"/><property name="CanGoNext" type="b" access="read"/>
  <property name="CanGoPrevious" type="b" access="read"/><property name="CanPlay" type="b" access="read"/>
  <property name="CanPause" type="b" access="read"/><property name="CanSeek" type="b" access="read"/>
  <property name="CanControl" type="b" access="read"/>
</interface>
)");

qlonglong microseconds(double seconds) {
    return std::llround(seconds * 1e6);
}

QDBusObjectPath trackOf(const NowPlaying &playing) {
    // Only these may stand in a path.
    QString name = playing.identifier;
    for (QChar &character : name)
        if (character.unicode() > 127 || !character.isLetterOrNumber())
            character = u'_';
    return QDBusObjectPath(u"/com/vexmora/Sonvera2/memo/"_s + (name.isEmpty() ? u"_"_s : name));
}

QVariantMap metadataOf(const NowPlaying &playing) {
    QVariantMap metadata{{u"mpris:trackid"_s, QVariant::fromValue(trackOf(playing))},
        {u"mpris:length"_s, microseconds(playing.duration)}, {u"xesam:title"_s, playing.title},
        {u"xesam:artist"_s, QStringList{playing.artist}}};
    if (!playing.file.isEmpty())
        metadata.insert(u"xesam:url"_s, playing.file);
    if (!playing.picture.isEmpty())
        metadata.insert(u"mpris:artUrl"_s, playing.picture);
    return metadata;
}
} // namespace

/// Speaks MPRIS.
class MediaControls::Service : public QDBusVirtualObject {
public:
    explicit Service(Target &target)
        : m_target(target) {}
    ~Service() override { setNowPlaying({}); }

    void setNowPlaying(const std::optional<NowPlaying> &playing) {
        if (playing == m_playing)
            return;
        const auto former = std::exchange(m_playing, playing);
        if (!former || !playing) {
            setPresent(playing.has_value());
            return;
        }
        QVariantMap changed;
        if (former->isRunning != playing->isRunning)
            changed.insert(u"PlaybackStatus"_s, status());
        if (former->rate != playing->rate)
            changed.insert(u"Rate"_s, playing->rate);
        if (former->isSeekable != playing->isSeekable)
            changed.insert(u"CanSeek"_s, playing->isSeekable);
        if (former->title != playing->title || former->identifier != playing->identifier ||
            former->picture != playing->picture || former->duration != playing->duration)
            changed.insert(u"Metadata"_s, metadataOf(*playing));
        if (!changed.isEmpty())
            send(propertiesInterface, u"PropertiesChanged"_s, {playerInterface, changed, QStringList()});
    }

    void positionDidJump() {
        if (m_playing)
            send(playerInterface, u"Seeked"_s, {microseconds(m_target.position())});
    }

    QString introspect(const QString &) const override { return description; }

    bool handleMessage(const QDBusMessage &message, const QDBusConnection &connection) override {
        const QString member = message.member();
        const QVariantList arguments = message.arguments();
        QVariantList answer;
        if (message.interface() == propertiesInterface) {
            const QVariantMap properties =
                arguments.value(0) == rootInterface ? rootProperties() : playerProperties();
            const QString name = arguments.value(1).toString();
            if (member == u"GetAll") {
                answer = {properties};
            } else if (member == u"Get" && properties.contains(name)) {
                answer = {QVariant::fromValue(QDBusVariant(properties.value(name)))};
            } else if (member == u"Set" && name == u"Rate") {
                setRate(arguments.value(2).value<QDBusVariant>().variant().toDouble());
            } else if (member != u"Set" || name != u"Volume") {
                // The volume is the desktop's own; a player that can't set it ignores that.
                connection.send(message.createErrorReply(QDBusError::UnknownProperty, name));
                return true;
            }
        } else if (!perform(member, arguments)) {
            return false;
        }
        connection.send(message.createReply(answer));
        return true;
    }

private:
    QString status() const { return m_playing && m_playing->isRunning ? u"Playing"_s : u"Paused"_s; }

    QVariantMap rootProperties() const {
        return {{u"CanQuit"_s, false}, {u"CanRaise"_s, true}, {u"HasTrackList"_s, false},
            {u"Identity"_s, Identity::name}, {u"DesktopEntry"_s, Identity::bundleIdentifier},
            {u"SupportedUriSchemes"_s, QStringList()}, {u"SupportedMimeTypes"_s, QStringList()}};
    }

    QVariantMap playerProperties() const {
        const NowPlaying playing = m_playing.value_or(NowPlaying());
        return {{u"PlaybackStatus"_s, status()}, {u"Rate"_s, playing.rate},
            {u"Metadata"_s, metadataOf(playing)}, {u"Volume"_s, 1.0},
            {u"Position"_s, microseconds(m_target.position())}, {u"MinimumRate"_s, slowestRate},
            {u"MaximumRate"_s, fastestRate}, {u"CanGoNext"_s, true}, {u"CanGoPrevious"_s, true},
            {u"CanPlay"_s, true}, {u"CanPause"_s, true}, {u"CanSeek"_s, playing.isSeekable},
            {u"CanControl"_s, true}};
    }

    void setRate(double rate) {
        if (rate == 0)
            m_target.pause();
        else if (rate >= slowestRate && rate <= fastestRate)
            m_target.setRate(rate);
    }

    bool perform(const QString &command, const QVariantList &arguments) {
        if (command == u"Play")
            m_target.play();
        else if (command == u"Pause")
            m_target.pause();
        else if (command == u"PlayPause")
            m_target.playOrPause();
        else if (command == u"Stop")
            m_target.stop();
        else if (command == u"Next")
            m_target.next();
        else if (command == u"Previous")
            m_target.previous();
        else if (command == u"Seek")
            seek(m_target.position() + double(arguments.value(0).toLongLong()) / 1e6);
        else if (command == u"SetPosition")
            setPosition(arguments.value(0).value<QDBusObjectPath>(), arguments.value(1).toLongLong());
        else if (command == u"Raise")
            m_target.raise();
        else
            return false;
        return true;
    }

    void seek(double seconds) {
        if (!m_playing || !m_playing->isSeekable)
            return;
        // Behind the end is the next one.
        if (seconds > m_playing->duration)
            m_target.next();
        else
            m_target.setPosition(std::max(seconds, 0.0));
    }

    void setPosition(const QDBusObjectPath &track, qlonglong position) {
        // A late request for another one must not move this one.
        if (m_playing && track == trackOf(*m_playing) && position >= 0 &&
            position <= microseconds(m_playing->duration))
            seek(double(position) / 1e6);
    }

    void setPresent(bool present) {
        auto bus = QDBusConnection::sessionBus();
        if (!bus.isConnected())
            return;
        const QString name = rootInterface + u'.' + Identity::name;
        const QString dbus = u"org.freedesktop.DBus"_s;
        if (present) {
            bus.registerVirtualObject(objectPath, this);
            callDBus(bus, dbus, u"/org/freedesktop/DBus"_s, dbus, u"RequestName"_s, {name, 0U});
        } else {
            callDBus(bus, dbus, u"/org/freedesktop/DBus"_s, dbus, u"ReleaseName"_s, {name});
            bus.unregisterObject(objectPath);
        }
    }

    static void send(const QString &interface, const QString &signal, const QVariantList &arguments) {
        auto message = QDBusMessage::createSignal(objectPath, interface, signal);
        message.setArguments(arguments);
        QDBusConnection::sessionBus().send(message);
    }

    static constexpr double slowestRate = 0.5, fastestRate = 3;

    Target &m_target;
    std::optional<NowPlaying> m_playing;
};

MediaControls::MediaControls(Target &target)
    : m_service(std::make_unique<Service>(target)) {}

MediaControls::~MediaControls() = default;

void MediaControls::setNowPlaying(const std::optional<NowPlaying> &nowPlaying) {
    m_service->setNowPlaying(nowPlaying);
}

void MediaControls::positionDidJump() {
    m_service->positionDidJump();
}
