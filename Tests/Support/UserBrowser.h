#pragma once

#include "Tests/Support/Browse.h"

#include <QDesktopServices>
#include <QFileDialog>

/// Takes the place of the user's browser while it lives, and does there what the user is told to.
class UserBrowser {
public:
    /// By itself, follows each page to its end. The visit happens beside the main thread.
    explicit UserBrowser(
        std::function<void(const QString &page)> visit = [](const QString &page) { browse(page); }) {
        QObject::connect(&m_receiver, &QFileDialog::urlSelected, [this, visit](const QUrl &url) {
            ++pages;
            DispatchQueue::global()->async(
                [visit, page = QString::fromUtf8(url.toEncoded())] { visit(page); });
        });
        qputenv("BROWSER", "true");
        QDesktopServices::setUrlHandler(u"http"_s, &m_receiver, "urlSelected");
    }
    ~UserBrowser() { QDesktopServices::unsetUrlHandler(u"http"_s); }
    UserBrowser(const UserBrowser &) = delete;
    UserBrowser &operator=(const UserBrowser &) = delete;

    int pages = 0;

private:
    /// Only for its signal, which takes an address.
    QFileDialog m_receiver;
};
