#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "Platform/Kernel/Url.h"

/// Shows pages that come with the program, with their links, pictures, back and forward.
///
/// A page sees only files of the folder that the first page stands in, and those below it. Links to the web,
/// to mail and telephone addresses go to the program that the desktop has for them; scripts don't run. The
/// screen takes the page's title.
class KTUIWebViewController : public KTUIViewControllerOrientable {
public:
    void init() {}

    /// Whether there is a button that ends the screen.
    bool showsDone() const { return m_showsDone; }
    void setShowsDone(bool shows);
    /// Whether back and forward stand in the toolbar.
    bool showsToolbar() const { return m_showsToolbar; }
    void setShowsToolbar(bool shows);

    /// An address that isn't a file's goes the way of such links.
    void loadURL(const Url &url);
    /// The base is the folder of its pictures and links; null for none.
    void loadHTMLString(const QString &html, const Url &baseURL = {});
    void backAction();
    void forwardAction();

    /// Opens an address with the program that the desktop has for it. In place of the desktop, for tests.
    static void setOpener(std::function<bool(const Url &)> opener);
    /// Answers whether that was possible.
    static bool openOutside(const Url &url);

protected:
    QWidget *loadView() override;
    void viewDidLoad() override;

private:
    class Page;
    Page *page();
    void updateButtons();

    std::shared_ptr<BarButtonItem> m_doneButton, m_backButton, m_forwardButton;
    QPointer<Page> m_page;
    bool m_showsDone = false, m_showsToolbar = false;
};
