#pragma once

#include "InHouseLibrary/Watch/KTNSSharedObject.h"
#include "Platform/Kernel/Date.h"
#include "Platform/Linux/MediaControls.h"

inline const QString KTMPSharedNowPlayingInfoCenterSharedIdentifier =
    u"KTMPSharedNowPlayingInfoCenterSharedIdentifier"_s;

inline constexpr qint64 KTMPSharedNowPlayingTypePlaying = 0;
/// Its duration grows with the time.
inline constexpr qint64 KTMPSharedNowPlayingTypeRecording = 1;

/// What is being played or recorded, for all who share it. Position and duration are worked out for any
/// moment from those at a clock time, so that nobody need send them while they only go on.
///
/// Any thread may use it. What comes from the others is neither reported nor sent back, and ignored when it
/// is older than what is known here.
class KTMPSharedNowPlayingInfoCenter : public KTNSSharedObject {
public:
    using Pointer = std::shared_ptr<KTMPSharedNowPlayingInfoCenter>;

    /// Shared from its first use.
    static Pointer defaultCenter();

    /// To be called whenever something else goes on than time alone would bring. Nothing but the title, the
    /// identifier, the duration and the rate of it counts.
    void setNowPlayingInfo(const NowPlaying &info, double position, qint64 type);
    /// As it is now; running when its rate isn't 0.
    NowPlaying nowPlayingInfo() const;

    QString title() const { return state().title; }
    void setTitle(const QString &title);
    QString contentIdentifier() const { return state().contentIdentifier; }
    void setContentIdentifier(const QString &identifier);
    /// Seconds; the rate is in seconds of the memo for each second. The clock time counts from
    /// referenceDate().
    void setPosition(double position, double duration, double rate, qint64 type);
    void setPosition(double position, double duration, double rate, qint64 type, double clockTime);
    qint64 type() const { return state().type; }
    double rate() const { return state().rate; }
    double initialPosition() const { return state().position; }
    double initialDuration() const { return state().duration; }
    double clockTime() const { return state().clockTime; }

    /// Observable, also as "duration", when they jump.
    double position() const { return positionAtDate(Date::now()); }
    double duration() const { return durationAtDate(Date::now()); }
    double positionAtDate(Date date) const { return state().positionAt(date); }
    double durationAtDate(Date date) const { return state().durationAt(date); }

    static Date referenceDate() { return Date::since1970(1577836800); }
    static double timeIntervalSinceReferenceDate() { return Date::now().secondsSince(referenceDate()); }

    void setValuesForExistingKeysWithDictionary(const QVariantMap &dictionary) override;
    QString archivedClassName() const override { return u"KTMPSharedNowPlayingInfoCenter"_s; }
    QVariantMap KT_dictionaryRepresentationUsingManager(const KTNSJSONClassManager &manager) const override;
    QVariant valueForKey(const QString &key) const override;

private:
    struct State {
        QString title, contentIdentifier;
        double position = 0, duration = 0, rate = 0;
        qint64 type = KTMPSharedNowPlayingTypePlaying;
        double clockTime = 0;

        double durationAt(Date date) const;
        double positionAt(Date date) const;
    };
    State state() const;
    /// In one step for other threads. Answers the keys of what has changed by it.
    QStringList changeState(const std::function<void(State &)> &change);

    // Guarded by the monitor.
    State m_state;
};
