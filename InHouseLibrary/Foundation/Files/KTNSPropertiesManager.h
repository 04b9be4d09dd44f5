#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"

#include <QVariantMap>

#include <atomic>
#include <chrono>
#include <map>

struct sqlite3;
struct sqlite3_stmt;

/// Named values for each file name, in a database. There is one manager for each database.
///
/// May be used from any thread. A database that can't be opened or read now, because it's locked or the disk
/// is full, is tried again by the next call. A damaged one is repaired by the call that finds the damage,
/// which then tries again; the rows that can still be read stay, the damaged file is set aside, and a notice
/// tells of it. Whatever else goes wrong is written to the system's log.
///
/// An empty answer means "never stored" only when no error comes with it. Who deletes or replaces values
/// because of one asks for the error.
class KTNSPropertiesManager : public Object {
public:
    using Pointer = std::shared_ptr<KTNSPropertiesManager>;

    /// Posted for the manager, on any thread, after a repair.
    static const QString wasRepaired;

    /// A relative path lies in the application's folder in the library folder.
    static QString pathInLibraryIfRelativePath(const QString &path);
    static void createPathInLibraryIfNeeded();
    /// `recreateOnError` lets a database without a readable row be deleted; else it's set aside.
    static Pointer propertiesManagerWithFile(const QString &path, bool recreateOnError = false);
    /// Managers that nobody uses any more close their database.
    static void freePropertiesManagers();

    void init(const QString &path, bool recreateOnError = false);
    ~KTNSPropertiesManager() override { close(); }

    void openUsingFile(const QString &path, bool recreateOnError = false);
    void close();
    const QString &filePath() const { return m_filePath; }
    bool recreatable() const { return m_recreatable; }
    void setRecreatable(bool recreatable) { m_recreatable = recreatable; }

    /// False when the value wasn't stored; the old one then stays.
    [[nodiscard]] bool setProperty(
        const QVariant &value, const QString &withName, const QString &forFile, Error *error = nullptr);
    /// Invalid when there is none.
    QVariant propertyWithName(const QString &name, const QString &forFile, Error *error = nullptr);
    /// By property name. A value that can't be read is left out, with an error.
    QVariantMap propertiesForFile(const QString &fileName, Error *error = nullptr);
    /// The same by file name.
    QVariantMap propertiesWithName(const QString &name, Error *error = nullptr);
    /// Whether there are values for a file name that begins with this one and a "/".
    bool hasPropertiesBelow(const QString &name, Error *error = nullptr);
    bool deletePropertyWithName(const QString &name, const QString &forFile, Error *error = nullptr);
    bool deletePropertiesForFile(const QString &fileName, Error *error = nullptr);
    bool deletePropertiesWithName(const QString &name, Error *error = nullptr);
    bool deleteAllProperties(Error *error = nullptr);
    /// All of one file's become the other's, whose own go. Where the one has none, nothing changes.
    [[nodiscard]] bool moveProperties(const QString &fromFile, const QString &toFile, Error *error = nullptr);

    /// Stores what the block changes at once, which is much faster. Everybody else waits meanwhile. It's all
    /// or nothing: the answer tells which. Nothing when one of the changes fails, or the block answers false;
    /// it may be called again after a repair.
    [[nodiscard]] bool changeTogether(const std::function<bool()> &changes, Error *error = nullptr);

    /// Makes the database anew from the rows that can be read.
    void fixCorruptedDB();

    static QVariant propertyUnarchivingData(const QByteArray &data, Error *error = nullptr);
    /// Empty for a value that has no archived form.
    static QByteArray dataArchivingProperty(const QVariant &value, Error *error = nullptr);

    /// How long a call waits for others that have the database locked.
    static inline std::atomic<std::chrono::milliseconds> patience = std::chrono::milliseconds(5000);

private:
    void open(const QString &path, bool recreateOnError);
    struct Row {
        QByteArray data;
        QString text;
    };
    /// Opens the database unless it's open, after a repair if need be.
    bool isReady(Error *error);
    /// Answers SQLite's code.
    int KT_openUsingFile(QString *problem);
    void closeDatabase();
    /// Runs one of the prepared statements to its end and answers SQLite's code.
    int run(const char *statement, const QVariantList &values, QList<Row> *rows = nullptr);
    /// Does `work`, which answers SQLite's code. Damage is repaired and the work done again from its start,
    /// since rows get new keys; the rest is reported.
    bool perform(const char *operation, const char *failure, Error *error, const std::function<int()> &work);
    QList<Row> read(const char *operation, const char *statement, const QVariantList &values, Error *error);
    bool remove(const char *operation, const char *statement, const QVariantList &values, Error *error);
    static QVariantMap valuesByText(const QList<Row> &rows, Error *error);

    sqlite3 *m_database = nullptr;
    std::map<const char *, sqlite3_stmt *> m_statements;
    QString m_filePath;
    bool m_isClosed = true;
    bool m_recreatable = false;
    /// While changes are stored together.
    struct Together {
        bool hasFailed = false, isDamaged = false;
        Error problem;
    };
    Together *m_together = nullptr;
};
