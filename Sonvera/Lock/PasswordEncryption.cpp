#include "Sonvera/Lock/PasswordEncryption.h"

#include "Platform/Optional/PasswordCipher.h"
#include "Platform/Settings/AesGcm.h"

namespace {
constexpr int saltSize = 16;

/// The encrypted form begins with the salt of its key.
class Encryption : public Object, public PasswordCipher {
public:
    QByteArray encrypt(const QByteArray &data, const QString &password) const override {
        const QByteArray salt = AesGcm::randomBytes(saltSize);
        const QByteArray encrypted =
            salt.isEmpty() ? QByteArray()
                           : AesGcm::encrypt(data, AesGcm::keyFromPassword(password.toUtf8(), salt));
        return encrypted.isEmpty() ? QByteArray() : salt + encrypted;
    }
    QByteArray decrypt(const QByteArray &data, const QString &password) const override {
        if (data.size() <= saltSize)
            return {};
        return AesGcm::decrypt(
            data.sliced(saltSize), AesGcm::keyFromPassword(password.toUtf8(), data.first(saltSize)));
    }
};
} // namespace

void registerPasswordEncryption() {
    ClassRegistry::shared().add(u"PasswordCipher"_s, [] { return make<Encryption>(); });
}
