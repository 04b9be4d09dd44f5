#pragma once

#include "Platform/Files/FileManager.h"
#include "Quillar/QLFileArchive.h"
#include "Quillar/QLLog.h"

#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <sys/stat.h>

/// A folder of its own, and the other programs that read and write zip archives.
class ZipFixture : public ::testing::Test {
protected:
    void SetUp() override {
        QLLog::sharedInstance().setMinimumLevel(QLLog::Notice); // What fails here fails on purpose.
        ::umask(022); // Other programs leave out the permissions that it has.
    }

    QString path(const QString &name) const { return m_folder.filePath(name); }

    QString write(const QString &name, const QByteArray &contents) const {
        QDir().mkpath(QFileInfo(path(name)).path());
        QFile file(path(name));
        EXPECT_TRUE(
            file.open(QIODevice::WriteOnly | QIODevice::Truncate) && file.write(contents) == contents.size());
        return path(name);
    }

    /// Null for a missing file.
    QByteArray read(const QString &name) const {
        QFile file(path(name));
        return file.open(QIODevice::ReadOnly) ? file.readAll() + "" : QByteArray();
    }

    /// What the program answers in the folder; its output is shown when that isn't 0 and shall be.
    int run(const QString &program, const QStringList &arguments, bool succeeds = true) const {
        QProcess process;
        process.setWorkingDirectory(m_folder.path());
        process.setProcessChannelMode(QProcess::MergedChannels);
        process.start(program, arguments);
        process.closeWriteChannel();
        EXPECT_TRUE(process.waitForFinished(120000)) << program.toStdString();
        const QByteArray output = process.readAll();
        if (succeeds) {
            EXPECT_EQ(process.exitCode(), 0) << program.toStdString() << "\n" << output.toStdString();
        }
        return process.exitCode();
    }

    std::shared_ptr<QLFileArchive> open(const QString &name, const QString &password = {}) const {
        return QLFileArchive::archiveWithArchivePath(path(name), password);
    }

    static std::shared_ptr<QLCDHeader> entry(
        const std::shared_ptr<QLFileArchive> &archive, const QString &name) {
        for (const auto &header : archive->centralDirectory()) {
            if (header->filename() == name)
                return header;
        }
        return nullptr;
    }

    /// Not the same everywhere, but compressible.
    static QByteArray sampleText(int lines) {
        QByteArray text;
        for (int line = 0; line < lines; ++line)
            text += "Memo " + QByteArray::number(line * 7919 % 10007) + " was recorded\n";
        return text;
    }

    QTemporaryDir m_folder;
};
