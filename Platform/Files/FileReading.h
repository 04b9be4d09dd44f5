#pragma once

#include <QStringList>

#include <mutex>

/// A file in the hands of a library that it might crash. It's on record meanwhile, and so a later run knows
/// what was being read when the program ended: such a file is read last and alone then, and no more once that
/// has ended the program, too, until it changes or the user wants it. From any thread; one at a time in each.
class FileReading {
public:
    /// Each has its own weak spots: what one of them reads can still end the program in another.
    enum class Library { Sound, Tags };
    FileReading(const QString &path, Library library);
    ~FileReading();
    FileReading(const FileReading &) = delete;
    FileReading &operator=(const FileReading &) = delete;

    /// False for one that must be left alone.
    bool isAllowed() const { return m_isAllowed; }

    /// For whoever reads files that nobody has asked for.
    enum class Turn { Now, AfterOthers, Never };
    static Turn turnOf(const QString &path);
    /// Those that still have to wait for the others.
    static QStringList waiting();
    /// Its turn has come.
    static void stopWaiting(const QString &path);

    /// Before that, nothing is on record.
    static void keepRecord();
    /// The program ends by itself, whatever is being read.
    static void closeRecord();
    /// The user wants it.
    static void allow(const QString &path);

private:
    QString m_name;
    bool m_isAllowed = true;
    std::unique_lock<std::mutex> m_turn;
};
