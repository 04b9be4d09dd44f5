#pragma once

#include <QString>

#include <functional>
#include <memory>

class DispatchQueue;

/// The picture that lock screens show beside a memo's title, in a private file for as long as one may ask for
/// it.
///
/// For the main thread, which never waits for the file.
class LockScreenPicture {
public:
    /// The call comes when the file is there.
    explicit LockScreenPicture(std::function<void()> isWritten);
    ~LockScreenPicture();
    /// The file's address; empty while there is none.
    QString address() const { return *m_address; }
    void setNeeded(bool isNeeded);

private:
    const std::function<void()> m_isWritten;
    const std::shared_ptr<DispatchQueue> m_queue;
    /// Nobody hears of a file that is written after this has gone.
    const std::shared_ptr<QString> m_address = std::make_shared<QString>();
    bool m_isNeeded = false;
};
