#pragma once

#include <QString>

#include <memory>

/// A file in the hands of a library that it might crash. It's on record meanwhile, and so a later run knows
/// what was being read when the program ended: such a file is read alone then, and no more once that has
/// ended the program, too, until it changes or the user wants it. From any thread; one at a time in each.
class FileReading {
public:
    explicit FileReading(const QString &path);
    ~FileReading();
    FileReading(const FileReading &) = delete;
    FileReading &operator=(const FileReading &) = delete;

    /// False for one that must be left alone.
    bool isAllowed() const { return m_isAllowed; }

    /// Before that, nothing is on record.
    static void keepRecord();
    /// Better read after all others.
    static bool isSuspect(const QString &path);
    /// The user wants it.
    static void allow(const QString &path);

private:
    QString m_name;
    bool m_isAllowed = true;
    std::shared_ptr<void> m_turn;
};
