#pragma once

#include "Platform/Kernel/Object.h"

#include <QVariantMap>

#include <map>

struct sqlite3;
struct sqlite3_stmt;

/// Named values for each file name, in a database. There is one manager for each database.
///
/// May be used from any thread. A damaged database is repaired by the call that finds the damage, which then
/// tries again; the rows that can still be read stay. Whatever else goes wrong is written to the system's
/// log. A database that can't be opened stays as it is, and its manager keeps nothing and answers nothing.
class KTNSPropertiesManager : public Object {
public:
    using Pointer = std::shared_ptr<KTNSPropertiesManager>;

    /// A relative path lies in the application's folder in the library folder.
    static QString pathInLibraryIfRelativePath(const QString &path);
    static void createPathInLibraryIfNeeded();
    /// `recreateOnError` lets a database that can't be opened be replaced by an empty one.
    static Pointer propertiesManagerWithFile(const QString &path, bool recreateOnError = false);
    /// Managers that nobody uses any more close their database.
    static void freePropertiesManagers();

    void init(const QString &path, bool recreateOnError = false) { openUsingFile(path, recreateOnError); }
    ~KTNSPropertiesManager() override { close(); }

    void openUsingFile(const QString &path, bool recreateOnError = false);
    void close();
    const QString &filePath() const { return m_filePath; }
    bool recreatable() const { return m_recreatable; }
    void setRecreatable(bool recreatable) { m_recreatable = recreatable; }

    /// False when the value wasn't stored; the old one then stays.
    bool setProperty(const QVariant &value, const QString &withName, const QString &forFile);
    QVariant propertyWithName(const QString &name, const QString &forFile);
    /// By property name.
    QVariantMap propertiesForFile(const QString &fileName);
    /// By file name.
    QVariantMap propertiesWithName(const QString &name);
    bool deletePropertyWithName(const QString &name, const QString &forFile);
    bool deletePropertiesForFile(const QString &fileName);
    bool deletePropertiesWithName(const QString &name);
    bool deleteAllProperties();

    /// Makes the database anew from the rows that can be read.
    void fixCorruptedDB();

    static QVariant propertyUnarchivingData(const QByteArray &data);
    /// Empty for a value that has no archived form.
    static QByteArray dataArchivingProperty(const QVariant &value);

private:
    struct Row {
        QByteArray data;
        QString text;
    };
    /// Null on success, else why not; then nothing stays open.
    QString KT_openUsingFile(const QString &path);
    /// Runs one of the prepared statements to its end and answers SQLite's code.
    int run(const char *statement, const QVariantList &values, QList<Row> *rows = nullptr);
    /// Does `work`, which answers SQLite's code. Damage is repaired and the work done again from its start,
    /// since rows get new keys; the rest is reported.
    bool perform(const char *operation, const char *failure, const std::function<int()> &work);
    QList<Row> read(const char *operation, const char *statement, const QVariantList &values);
    bool remove(const char *operation, const char *statement, const QVariantList &values);
    static QVariantMap valuesByText(const QList<Row> &rows);

    sqlite3 *m_database = nullptr;
    std::map<const char *, sqlite3_stmt *> m_statements;
    QString m_filePath;
    bool m_recreatable = false;
};
