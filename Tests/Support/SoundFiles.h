#pragma once

#include <QProcess>
#include <QString>
#include <QStringList>

#include <gtest/gtest.h>

#include <cstdlib>

/// What a command-line tool prints; a failed run fails the test.
inline QByteArray outputOf(const QString &program, const QStringList &arguments) {
    QProcess process;
    process.start(program, arguments);
    if (!process.waitForFinished(120'000) || process.exitCode() != 0) {
        ADD_FAILURE() << qPrintable(
            program + ' ' + arguments.join(' ') + '\n' + process.readAllStandardError());
        return {};
    }
    return process.readAllStandardOutput();
}

/// Makes a sound file of a rising tone, in the format of its extension. `options` are ffmpeg's.
inline void makeSoundFile(const QString &path, double seconds, const QStringList &options = {}) {
    QStringList arguments{"-nostdin", "-v", "error", "-y", "-f", "lavfi", "-i",
        u"aevalsrc=0.3*sin(2*PI*(200+40*t)*t):s=44100:d=%1"_s.arg(seconds), "-bitexact"};
    QString command = "ffmpeg";
    for (const QString &argument : arguments + options + QStringList{path})
        command += " '" + argument + '\'';
    // The thread sanitizer doesn't stand QProcess beside other threads.
    EXPECT_EQ(std::system(command.toUtf8().constData()), 0) << command.toStdString();
}

/// A sum over the decoded samples; fails the test when anything in the file can't be decoded.
inline QByteArray decodedSoundOf(const QString &path) {
    return outputOf("ffmpeg", {"-v", "error", "-xerror", "-i", path, "-map", "0:a", "-f", "md5", "-"});
}
