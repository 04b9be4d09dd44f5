#include "Platform/Files/FileCoordinator.h"

#include "Platform/Kernel/DispatchQueue.h"

#include <QTemporaryDir>

#include <chrono>
#include <cstdio>

#include <fcntl.h>
#include <unistd.h>

namespace {
class Presenter : public FilePresenter {
public:
    explicit Presenter(const Url &url)
        : m_url(url) {}
    Url presentedItemUrl() const override { return m_url; }
    std::shared_ptr<DispatchQueue> presentedItemQueue() const override { return m_queue; }

private:
    const Url m_url;
    const std::shared_ptr<DispatchQueue> m_queue = DispatchQueue::serial("presenter");
};

void openAndClose(const Url &url) {
    ::close(::open(url.path().toUtf8().constData(), O_RDWR | O_CREAT, 0600));
}

double microsecondsPerCall(const std::function<void()> &call) {
    constexpr int rounds = 20000;
    const auto start = std::chrono::steady_clock::now();
    for (int round = 0; round < rounds; ++round)
        call();
    return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count() /
           rounds;
}
} // namespace

// What coordination adds to opening a file that nobody else wants.
int main() {
    QTemporaryDir folder;
    const Url root = Url::fromFilePath(folder.path(), true);
    const Url url = root.appendingPathComponent("memo.m4a");
    const double plain = microsecondsPerCall([&] { openAndClose(url); });
    const double read = microsecondsPerCall([&] { FileCoordinator().read(url, 0, openAndClose); });
    const double write = microsecondsPerCall([&] { FileCoordinator().write(url, 0, openAndClose); });
    const auto presenter = std::make_shared<Presenter>(root);
    FileCoordinator::addPresenter(presenter);
    const double watched = microsecondsPerCall([&] { FileCoordinator().write(url, 0, openAndClose); });
    FileCoordinator::removePresenter(presenter.get());
    std::printf("open and close: %.1f us; coordinated read %.1f us (%.1f times), write %.1f us, "
                "write in a presented folder %.1f us\n",
        plain, read, read / plain, write, watched);
}
