#include "Platform/Settings/Defaults.h"

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Files/FileWatcher.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Settings/Secrets.h"

#include <QFile>
#include <QFileInfo>

#include <cmath>
#include <mutex>
#include <thread>

const QString Defaults::didChange = u"NSUserDefaultsDidChangeNotification"_s;

namespace {

constexpr double writeDelaySeconds = 0.5, retryDelaySeconds = 60;
/// So long the end waits for the store of secrets.
constexpr double longestEndSeconds = 3;

/// In the file, the keys whose values lie among the secrets.
const QString secretKeysKey = u"SecretSettings"_s;

QStringList managedFolders() {
    const QString folders = qEnvironmentVariable("XDG_CONFIG_DIRS");
    return folders.isEmpty() ? QStringList{u"/etc/xdg"_s} : folders.split(u':', Qt::SkipEmptyParts);
}

QVariantMap managedValues() {
    for (const QString &folder : managedFolders()) {
        const QVariant values = PropertyList::readFile(folder + u"/Sonvera/Managed.plist"_s);
        if (isMap(values))
            return values.toMap();
    }
    return {};
}

/// Calls once on the main thread for all changes until then.
struct Follower : std::enable_shared_from_this<Follower> {
    Follower(const QStringList &keys, std::function<void()> call)
        : keys(keys)
        , call(std::move(call)) {}

    void noteChange() {
        if (isPosted.exchange(true))
            return;
        onMainWhileAlive(this, [](Follower &self) {
            self.isPosted = false;
            if (!self.hasEnded)
                self.call();
        });
    }

    const QStringList keys;
    const std::function<void()> call;
    std::atomic<bool> isPosted = false, hasEnded = false;
};

QString textOf(const QVariant &value) {
    if (isBoolean(value))
        return value.toBool() ? u"1"_s : u"0"_s;
    return isText(value) || isNumber(value) ? value.toString() : QString();
}

double realOf(const QVariant &value) {
    return isNumber(value) ? value.toDouble() : textOf(value).trimmed().toDouble();
}

qint64 integerOf(const QVariant &value) {
    if (isBoolean(value) || isInteger(value))
        return value.toLongLong();
    bool isWhole = false;
    const qint64 number = textOf(value).trimmed().toLongLong(&isWhole);
    if (isWhole)
        return number;
    const double rounded = std::trunc(realOf(value));
    return std::abs(rounded) < 9.2e18 ? qint64(rounded) : 0;
}

Secrets::Attributes attributesOfSecret(const QString &key) {
    return {{u"Setting"_s, key}};
}

/// An invalid value removes the secret.
bool writeSecret(const QString &key, const QVariant &value) {
    Secrets &secrets = Secrets::shared();
    const Secrets::Attributes attributes = attributesOfSecret(key);
    if (!value.isValid()) {
        const Secrets::Result result = secrets.remove(attributes);
        return result == Secrets::Result::Done || result == Secrets::Result::NotFound;
    }
    return secrets.put(attributes, value.toString().toUtf8(), Identity::name + u": "_s + key) ==
           Secrets::Result::Done;
}

} // namespace

struct Defaults::Private : std::enable_shared_from_this<Private> {
    struct Secret {
        /// Whether the value, or that there is none, was read or set.
        bool isRead = false;
        /// What the store of secrets holds, and what it refused to take, as far as that's known.
        std::optional<QVariant> written, refused;
        /// What an older file holds in the clear. It stays there until the store has it.
        QVariant inFile;

        bool isToBeWritten(const QVariant &value) const { return isRead && written != value; }
    };

    explicit Private(const QString &path)
        : path(path) {
        readFile();
    }

    /// Values that were set before the file could be read stay. False while it can't be.
    bool readFile() {
        if (isRead)
            return true;
        Error error;
        const QVariant contents = PropertyList::readFile(path, &error);
        if (isMap(contents)) {
            const std::lock_guard lock(mutex);
            QVariantMap values = contents.toMap();
            secretKeys += values.take(secretKeysKey).toStringList();
            for (auto &[key, secret] : secrets) {
                secret.inFile = values.value(key);
                secret.isRead |= secret.inFile.isValid();
            }
            values.insert(stored);
            stored = values;
            isRead = true;
        } else if (error.is(CocoaErrorDomain, CocoaError::PropertyListReadCorrupt) || !error) {
            isRead = setAside(path);
            if (isRead)
                note(Trouble::Damaged);
        } else {
            isRead = error.isNoSuchFile();
        }
        return isRead;
    }

    /// With the mutex held.
    void scheduleWrite() {
        ++lastChange;
        if (std::exchange(isWriteScheduled, true))
            return;
        Timer timer = MainLoop::shared().after(writeDelaySeconds,
            [write = whileAlive(this, &Private::write)] { DispatchQueue::global()->async(write); });
        timer.release();
    }

    void note(Trouble trouble) {
        const std::lock_guard lock(mutex);
        untold.append(trouble);
    }

    void tellTroubles() {
        std::unique_lock lock(mutex);
        if (!troubleHandler)
            return;
        const auto handler = troubleHandler;
        const auto troubles = std::exchange(untold, {});
        lock.unlock();
        for (Trouble trouble : troubles)
            handler(trouble);
    }

    void write() {
        if (!writeFile())
            retryLater();
        writeSecrets();
        tellTroubles();
    }

    /// The disk may have room again long before the next change, and the program needn't come to its end.
    void retryLater() {
        if (isRetryWaiting.exchange(true))
            return;
        const auto retry = whileAlive(this, [](Private &self) {
            self.isRetryWaiting = false;
            self.write();
        });
        MainLoop::shared()
            .after(retryDelaySeconds, [retry] { DispatchQueue::global()->async(retry); })
            .release();
    }

    bool writeFile() {
        const std::lock_guard writing(writeMutex);
        // Settings that can't be read are not replaced by the few that were set since.
        const bool isReadable = readFile();
        std::unique_lock lock(mutex);
        isWriteScheduled = false;
        const quint64 current = lastChange;
        QVariantMap values = stored;
        for (const auto &[key, secret] : secrets) {
            const QVariant value = values.take(key);
            if (value.isValid() && value == secret.inFile)
                values.insert(key, value);
        }
        if (!secretKeys.isEmpty())
            values.insert(secretKeysKey, QVariantList(secretKeys.begin(), secretKeys.end()));
        lock.unlock();
        if (current == writtenChange)
            return true;
        const bool isFileWritten = isReadable &&
                                   FileManager::defaultManager().createFolder(QFileInfo(path).path(), true) &&
                                   PropertyList::writeFile(values, path, PropertyList::Format::Binary);
        if (std::exchange(couldWrite, isFileWritten) && !isFileWritten)
            note(isReadable ? Trouble::Unsaved : Trouble::Unread);
        if (isFileWritten)
            writtenChange = current;
        return isFileWritten;
    }

    /// Those that differ from what the store holds. What it refused is only tried again at the end.
    std::map<QString, QVariant> secretsToWrite(bool isEnd = false) const {
        const std::lock_guard lock(mutex);
        std::map<QString, QVariant> values;
        for (const auto &[key, secret] : secrets) {
            const QVariant value = stored.value(key);
            if (secret.isToBeWritten(value) && (isEnd || secret.refused != value))
                values.emplace(key, value);
        }
        return values;
    }

    /// After the file, which never waits for a user who is asked to unlock the store.
    void writeSecrets(bool isEnd = false) {
        const std::lock_guard writing(secretsMutex);
        bool isFileOld = false;
        for (const auto &[key, value] : secretsToWrite(isEnd)) {
            const bool isWritten = writeSecret(key, value);
            if (hasEnded)
                return;
            std::unique_lock lock(mutex);
            Secret &secret = secrets[key];
            if (isWritten) {
                secret.written = value;
                secret.refused.reset();
                isFileOld |= std::exchange(secret.inFile, QVariant()).isValid();
                isFileOld |= noteSecretKey(key, value.isValid());
                continue;
            }
            secret.refused = value;
            const bool isLost = value.isValid() && value != secret.inFile;
            lock.unlock();
            if (isLost)
                note(Trouble::UnsavedSecret);
        }
        if (!isFileOld)
            return;
        {
            const std::lock_guard lock(mutex);
            ++lastChange;
        }
        writeFile();
    }

    /// With the mutex held. Answers whether that is new.
    bool noteSecretKey(const QString &key, bool isKept) {
        if (secretKeys.contains(key) == isKept)
            return false;
        if (isKept)
            secretKeys.append(key);
        else
            secretKeys.removeAll(key);
        return true;
    }

    void writeSecretsSoon() {
        if (secretsToWrite().empty() || areSecretsPosted.exchange(true))
            return;
        DispatchQueue::global()->async(whileAlive(this, [](Private &self) {
            self.areSecretsPosted = false;
            self.writeSecrets();
            self.tellTroubles();
        }));
    }

    void writeAtEnd() {
        writeFile();
        writeLastSecrets();
    }

    /// Asks the user nothing, and gives up on a store that doesn't answer.
    void writeLastSecrets() {
        if (secretsToWrite(true).empty())
            return;
        const auto written = std::make_shared<Semaphore>();
        std::thread([self = shared_from_this(), written] {
            const Secrets::WithoutQuestions quiet;
            self->writeSecrets(true);
            written->signal();
        }).detach();
        written->wait(longestEndSeconds);
        hasEnded = true;
    }

    /// Fetches the key's value if it is a secret that nobody asked for yet.
    void readSecretIfNeeded(const QString &key) {
        {
            const std::lock_guard lock(mutex);
            const auto secret = secrets.find(key);
            if (secret == secrets.end() || secret->second.isRead)
                return;
        }
        QList<Secrets::Item> items;
        const Secrets::Result result = Secrets::shared().find(attributesOfSecret(key), &items);
        const std::lock_guard lock(mutex);
        if (result == Secrets::Result::Unreachable ||
            (result == Secrets::Result::NotInSight && secretKeys.contains(key)))
            return;
        Secret &secret = secrets[key];
        // Set or removed meanwhile.
        if (std::exchange(secret.isRead, true))
            return;
        const QVariant value = items.isEmpty() ? QVariant() : QString::fromUtf8(items.first().secret);
        secret.written = value;
        if (noteSecretKey(key, value.isValid()))
            scheduleWrite();
        if (value.isValid())
            stored.insert(key, value);
    }

    /// With the mutex held: what is stored for the key from now on replaces a secret that nobody has read.
    void noteSecretSet(const QString &key) {
        if (const auto secret = secrets.find(key); secret != secrets.end())
            secret->second.isRead = true;
    }

    void watchManagedValues() {
        const auto changed = postedWhileAlive(this, &Private::readManagedValues);
        // The application's own folder in there may come and go.
        for (const QString &folder : managedFolders()) {
            const QString place = QFileInfo(folder).canonicalFilePath();
            if (place.isEmpty())
                continue;
            if (!managedWatcher)
                managedWatcher = std::make_unique<FileWatcher>([changed](const FileEvent &) { changed(); });
            managedWatcher->watch(QFile::encodeName(place), true);
        }
    }

    void readManagedValues() {
        const QVariantMap values = managedValues();
        QStringList changedKeys;
        {
            const std::lock_guard lock(mutex);
            if (valuesEqual(managed, values))
                return;
            QVariantMap before = values;
            before.insert(managed);
            for (auto pair = before.begin(); pair != before.end(); ++pair)
                *pair = lockedValue(pair.key());
            managed = values;
            for (auto pair = before.cbegin(); pair != before.cend(); ++pair) {
                if (!valuesEqual(*pair, lockedValue(pair.key())))
                    changedKeys.append(pair.key());
            }
        }
        tellChange(changedKeys);
    }

    /// The keys are those that have another value now.
    void tellChange(const QStringList &keys) {
        std::vector<std::shared_ptr<Follower>> concerned;
        {
            const std::lock_guard lock(mutex);
            for (const auto &weak : followers) {
                const auto follower = weak.lock();
                if (follower && std::ranges::any_of(
                                    keys, [&](const QString &key) { return follower->keys.contains(key); }))
                    concerned.push_back(follower);
            }
        }
        for (const auto &follower : concerned)
            follower->noteChange();
        NotificationCenter::defaultCenter().post(Defaults::didChange);
    }

    /// Stores the value, or none, and tells who follows the key.
    void change(const QString &key, const std::function<bool()> &store) {
        bool isOther;
        {
            const std::lock_guard lock(mutex);
            const QVariant before = lockedValue(key);
            if (!store())
                return;
            isOther = !valuesEqual(before, lockedValue(key));
            scheduleWrite();
        }
        tellChange(isOther ? QStringList{key} : QStringList());
    }

    QVariant value(const QString &key) const {
        const std::lock_guard lock(mutex);
        return lockedValue(key);
    }

    /// With the mutex held.
    QVariant lockedValue(const QString &key) const {
        for (const QVariantMap *values : {&stored, &managed, &registered}) {
            if (const auto found = values->constFind(key); found != values->cend())
                return *found;
        }
        return {};
    }

    const QString path;
    std::mutex writeMutex;
    // Belongs to who writes.
    bool couldWrite = true;
    quint64 writtenChange = 0;
    /// Changed by who writes.
    std::atomic<bool> isRead = false;
    /// Held while the store of secrets is written; never while the file waits for it.
    std::mutex secretsMutex;
    std::atomic<bool> areSecretsPosted = false, hasEnded = false, isRetryWaiting = false;

    mutable std::mutex mutex;
    quint64 lastChange = 0;
    bool isWriteScheduled = false;
    QVariantMap stored;
    QVariantMap managed;
    QVariantMap registered;
    std::map<QString, Secret> secrets;
    QStringList secretKeys;
    std::function<void(Trouble)> troubleHandler;
    QList<Trouble> untold;
    std::vector<std::weak_ptr<Follower>> followers;
    Observation activation;
    std::unique_ptr<FileWatcher> managedWatcher;
};

QString Defaults::standardPath() {
    return Containers::library() + u"/Preferences/"_s + Identity::bundleIdentifier + u".plist"_s;
}

Defaults &Defaults::standard() {
    static Defaults defaults(standardPath());
    // What still runs at the program's end keeps it from being destroyed.
    [[maybe_unused]] static const int isRegistered = std::at_quick_exit([] { standard().d->writeAtEnd(); });
    return defaults;
}

Defaults::Defaults(const QString &path)
    : d(std::make_shared<Private>(path)) {
    d->managed = managedValues();
    d->activation = NotificationCenter::defaultCenter().addObserver(
        AppLifecycle::didBecomeActive, whileAlive(d.get(), &Private::readManagedValues));
    d->watchManagedValues();
}

Defaults::~Defaults() {
    d->writeAtEnd();
}

bool Defaults::isKnown(const QString &key) const {
    const std::lock_guard lock(d->mutex);
    const auto secret = d->secrets.find(key);
    return secret == d->secrets.end() || secret->second.isRead;
}

bool Defaults::isFileRead() const {
    return d->isRead;
}

QVariant Defaults::value(const QString &key) const {
    d->readSecretIfNeeded(key);
    return d->value(key);
}

void Defaults::set(const QString &key, const QVariant &value) {
    if (!value.isValid())
        return remove(key);
    const QByteArray form = PropertyList::write(value, PropertyList::Format::Binary);
    if (form.isEmpty())
        throw Exception(InvalidArgumentException, u"The setting \"%1\" can't hold a value of type %2."_s.arg(
                                                      key, QString::fromLatin1(value.typeName())));
    d->change(key, [&] {
        d->noteSecretSet(key);
        const auto old = d->stored.constFind(key);
        // Compared as stored, since 1, 1.0 and true are different settings.
        if (old != d->stored.cend() && PropertyList::write(*old, PropertyList::Format::Binary) == form)
            return false;
        d->stored.insert(key, value);
        return true;
    });
}

qint64 Defaults::increment(const QString &key) {
    qint64 value = 0;
    d->change(key, [&] {
        value = integerOf(d->lockedValue(key)) + 1;
        d->stored.insert(key, value);
        return true;
    });
    return value;
}

void Defaults::remove(const QString &key) {
    d->change(key, [&] {
        const auto secret = d->secrets.find(key);
        const bool isUnread = secret != d->secrets.end() && !std::exchange(secret->second.isRead, true);
        return d->stored.remove(key) > 0 || isUnread;
    });
}

bool Defaults::contains(const QString &key) const {
    return value(key).isValid();
}

QVariantMap Defaults::dictionary() const {
    const std::lock_guard lock(d->mutex);
    QVariantMap all = d->registered;
    all.insert(d->managed);
    all.insert(d->stored);
    return all;
}

void Defaults::registerDefaults(const QVariantMap &values) {
    const std::lock_guard lock(d->mutex);
    d->registered.insert(values);
}

void Defaults::keepSecret(const QString &key) {
    const std::lock_guard lock(d->mutex);
    const auto [secret, isNew] = d->secrets.try_emplace(key);
    // From a file that still held it.
    if (isNew && d->stored.contains(key)) {
        secret->second.inFile = d->stored.value(key);
        secret->second.isRead = true;
        d->scheduleWrite();
    }
}

Observation Defaults::follow(const QStringList &keys, std::function<void()> call) {
    const auto follower = std::make_shared<Follower>(keys, std::move(call));
    const std::lock_guard lock(d->mutex);
    std::erase_if(d->followers, [](const auto &other) { return other.expired(); });
    d->followers.push_back(follower);
    return Observation([follower] { follower->hasEnded = true; });
}

QString Defaults::string(const QString &key) const {
    return textOf(value(key));
}

qint64 Defaults::integer(const QString &key) const {
    return integerOf(value(key));
}

double Defaults::real(const QString &key) const {
    return realOf(value(key));
}

bool Defaults::boolean(const QString &key) const {
    return booleanOf(value(key)).value_or(false);
}

QByteArray Defaults::data(const QString &key) const {
    const QVariant found = value(key);
    return isData(found) ? found.toByteArray() : QByteArray();
}

QVariantList Defaults::array(const QString &key) const {
    const QVariant found = value(key);
    return isList(found) ? found.toList() : QVariantList();
}

QVariantMap Defaults::map(const QString &key) const {
    const QVariant found = value(key);
    return isMap(found) ? found.toMap() : QVariantMap();
}

void Defaults::setTroubleHandler(std::function<void(Trouble)> handler) {
    {
        const std::lock_guard lock(d->mutex);
        d->troubleHandler = std::move(handler);
    }
    d->tellTroubles();
}

bool Defaults::synchronize() {
    const bool isWritten = d->writeFile();
    if (!isWritten)
        d->retryLater();
    d->writeSecretsSoon();
    d->tellTroubles();
    return isWritten;
}
