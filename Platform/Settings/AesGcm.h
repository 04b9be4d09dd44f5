#pragma once

#include <QByteArray>

/// Encryption that notices every change and every other key (AES-256-GCM). From any thread.
///
/// The encrypted form: nonce, authentication tag, then as many bytes as the plain one has.
namespace AesGcm {
constexpr int keySize = 32;

/// Empty when the system has no random numbers.
QByteArray randomBytes(int size);
/// Slow, so that guessing passwords is (PBKDF2 with SHA-256). Empty when it fails.
QByteArray keyFromPassword(const QByteArray &password, const QByteArray &salt);
/// Null when it fails.
QByteArray encrypt(const QByteArray &plain, const QByteArray &key);
/// Null when the data was changed or belongs to another key.
QByteArray decrypt(const QByteArray &data, const QByteArray &key);
} // namespace AesGcm
