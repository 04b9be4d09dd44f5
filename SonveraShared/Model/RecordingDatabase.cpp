#include "SonveraShared/Model/RecordingDatabase.h"

#include <sqlite3.h>

namespace {
bool unsupported(Error *error) {
    return fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
}
} // namespace

RecordingDatabase::Pointer RecordingDatabase::open(const QString &, Error *error) {
    unsupported(error);
    return nullptr;
}

RecordingDatabase::~RecordingDatabase() {
    sqlite3_close(m_database);
}

QList<RecordingRow> RecordingDatabase::rows(bool, Error *error) {
    unsupported(error);
    return {};
}

std::optional<RecordingRow> RecordingDatabase::insertRow(const QString &, Date, Error *error) {
    unsupported(error);
    return {};
}

bool RecordingDatabase::updateRow(const RecordingRow &, const QString &, const QString &, Error *error) {
    return unsupported(error);
}

bool RecordingDatabase::updateRow(const RecordingRow &, const QList<FileRemoval> &, Error *error) {
    return unsupported(error);
}

bool RecordingDatabase::removeRow(qint64, const QList<FileRemoval> &, Error *error) {
    return unsupported(error);
}

QList<FileRemoval> RecordingDatabase::removals() {
    return {};
}

bool RecordingDatabase::forgetRemoval(const QString &, Error *error) {
    return unsupported(error);
}

QSet<QString> RecordingDatabase::uidsContainingText(const QString &, const std::function<bool()> &) {
    return {};
}

bool RecordingDatabase::compact(Error *error) {
    return unsupported(error);
}
