#pragma once

#include <QString>

// Ways to protect an archive.
inline constexpr int SendEncryptionNone = 0;
inline constexpr int SendEncryptionTraditional = 1;
inline constexpr int SendEncryptionAES256 = 2;

/// Where files go: what the text form of a destination holds.
struct SendDestination {
    bool isEmail = false;
    /// Several are separated by commas. For an account its identifier, or its title.
    QString addresses;
    /// Of a mail. "$t" and "$n" stand for the first file's name.
    QString subject;
    /// With one, and a type, all files go in one encrypted archive.
    QString password;
    int encryptionType = SendEncryptionNone;
    /// The password as the text form keeps it. Only who packs the archive decrypts it, since that may take as
    /// long as the user needs to unlock the keyring.
    QString encryptedPassword = {};

    bool isArchive() const {
        return encryptionType != SendEncryptionNone && !(password.isEmpty() && encryptedPassword.isEmpty());
    }
};
