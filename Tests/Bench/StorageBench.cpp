#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"

#include <QProcess>
#include <QTemporaryDir>

#include <chrono>
#include <cstdio>

namespace {
double millisecondsOf(const std::function<void()> &work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}
} // namespace

// Listing a folder with attributes, against the system's own way.
int main() {
    constexpr int count = 10000;
    QTemporaryDir folder;
    for (int index = 0; index < count; ++index)
        std::fclose(std::fopen(folder.filePath(QString::number(index)).toUtf8().constData(), "w"));
    const Url url = Url::fromFilePath(folder.path(), true);
    KTNSFileManager::AttributesList attributes;
    for (int round = 0; round < 3; ++round) {
        const double ours = millisecondsOf([&] {
            KTNSFileManagerLocal::defaultManager()->contentsOfDirectoryAtURL(url, nullptr, &attributes);
        });
        const double ls = millisecondsOf([&] {
            QProcess::execute("sh", {"-c", "ls -l " + folder.path() + " >/dev/null"});
        });
        std::printf("%lld items with attributes: %.0f ms, %.1f times ls -l\n",
            static_cast<long long>(attributes.size()), ours, ours / ls);
    }
}
