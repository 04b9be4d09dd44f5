#pragma once

#include <QStringList>
#include <QTemporaryDir>

#include <csignal>
#include <vector>

/// A PulseAudio server of the test's own, without a sound card. Its output "null" plays into the void, and
/// its input hears what that output plays.
class PulseServer {
public:
    ~PulseServer() { stop(); }
    /// Modules beyond those, each with its arguments.
    void start(const QStringList &modules = {});
    /// Ends it as a crash would.
    void stop();
    /// It answers nobody until it may go on.
    void hang() const { ::kill(m_process, SIGSTOP); }
    void goOn() const { ::kill(m_process, SIGCONT); }
    QByteArray address() const { return "unix:" + socket().toUtf8(); }

    /// Answers what pactl says.
    QString control(const QStringList &arguments) const;
    /// Answers a number for "unload-module".
    QString load(const QString &module) const;
    void unload(const QString &number) const { control({u"unload-module"_s, number}); }
    /// Another program plays silence until the server ends.
    void playFromElsewhere();

    /// What the output "null" plays from now on, in one channel of 44100 samples a second.
    std::vector<float> hear(double seconds) const;

private:
    QString socket() const { return m_folder.filePath(u"native"_s); }
    pid_t spawn(const QStringList &arguments, int output) const;

    QTemporaryDir m_folder;
    pid_t m_process = -1, m_player = -1;
};
