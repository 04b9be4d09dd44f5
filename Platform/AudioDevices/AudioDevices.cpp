#include "Platform/AudioDevices/AudioDevices.h"

#include <cerrno>

bool AudioDevices::selectDataSource(Direction, const QString &, qint64, Error *error) {
    return fail(error, Error::posix(ENODEV));
}

bool AudioDevices::preferDataSource(const QString &, std::optional<qint64>, Error *error) {
    return fail(error, Error::posix(ENODEV));
}

bool AudioDevices::preferPolarPattern(const QString &, qint64, const QString &, Error *error) {
    return fail(error, Error::posix(ENODEV));
}

bool AudioDevices::preferInputOrientation(StereoOrientation, Error *error) {
    return fail(error, Error::posix(ENODEV));
}
