/*
 * Shows local HTML pages in a text browser and decides for each address whether it is read, handed
 * to the desktop or dropped. loadURL() and loadHTMLString() first set the folder that the page may
 * read from, then the content. Links arrive in follow(), while pages and pictures are read by
 * loadResource(); both ask allowedFile(). The controller around it keeps the title and the buttons
 * in step with the browser's signals.
 */
#include "InHouseLibrary/Interface/Controllers/KTUIWebViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/ScrollIndicator.h"
#include "Platform/Interface/TextTouch.h"

#include <QDesktopServices>
#include <QFile>
#include <QFileInfo>
#include <QKeyEvent>
#include <QPainter>
#include <QTextBlock>
#include <QTextBrowser>
#include <QTextFrame>
#include <QTextList>

namespace {
constexpr int Margin = 24;

// Headings take their size in words only.
const QString pageStyle = u"h1 { font-size: x-large; font-weight: 600; margin: 0 0 12px 0 }"
                          "h2 { font-size: large; font-weight: 600; margin: 24px 0 6px 0 }"
                          "p, li { line-height: 126%; margin: 0 0 10px 0 }"
                          "a { text-decoration: none }"_s;

// The one opener for the whole program, made at first use. It is returned by reference so that
// setOpener() can replace it.
std::function<bool(const Url &)> &opener() {
    static std::function<bool(const Url &)> opener = [](const Url &url) {
        return QDesktopServices::openUrl(QUrl::fromEncoded(url.toString().toUtf8()));
    };
    return opener;
}
} // namespace

class KTUIWebViewController::Page : public QTextBrowser {
    /// So far inside the edge, a ring shows who has the keyboard.
    static constexpr int RingPlace = 6;

public:
    Page() {
        setFrameShape(QFrame::NoFrame);
        // The browser would otherwise load a clicked link itself; this way it only reports the
        // click, and follow() decides.
        setOpenLinks(false);
        // Also beside the text.
        setBackgroundRole(QPalette::Base);
        setAutoFillBackground(true);
        setFont(Theme::font(Theme::TextStyle::MessageText));
        document()->setDefaultStyleSheet(pageStyle);
        document()->setDocumentMargin(0);
        document()->setIndentWidth(24);
        new ScrollIndicator(this);
        new TextTouch(this);
        connect(this, &QTextBrowser::anchorClicked, this, [this](const QUrl &link) { follow(link); });
    }

    // The canonical path has its symbolic links and ".." resolved, which makes it comparable with
    // the paths in allowedFile(). It is empty for a folder that doesn't exist, and then no file is
    // allowed.
    void setFolder(const QString &folder) { m_folder = QFileInfo(folder).canonicalFilePath(); }
    /// The file of an address, if the page may see it.
    QString allowedFile(const QUrl &address) const {
        const QString path = QFileInfo(address.toLocalFile()).canonicalFilePath();
        // The slash keeps out neighbours whose names begin alike: for "/a/help", "/a/help/x.html"
        // passes and "/a/helper/x.html" doesn't. As both paths are canonical, a link or ".." that
        // leads out of the folder doesn't pass either.
        const bool isBelow = !m_folder.isEmpty() && path.startsWith(m_folder + u'/');
        return address.isLocalFile() && isBelow ? path : QString();
    }
    void follow(const QUrl &link) {
        const QUrl address = m_base.resolved(link);
        if (!allowedFile(address).isEmpty()) {
            setSource(address);
            return;
        }
        // Links with another scheme do nothing, and neither do those to files that aren't allowed.
        static const QStringList outside{u"http"_s, u"https"_s, u"mailto"_s, u"tel"_s};
        if (outside.contains(address.scheme()))
            openOutside(Url::fromString(QString::fromLatin1(address.toEncoded())));
    }
    void showText(const QString &html, const QUrl &base) {
        // Set before the text, whose pictures loadResource() resolves against it.
        m_base = base;
        setHtml(html);
        finishText();
    }

protected:
    QVariant loadResource(int type, const QUrl &name) override {
        const QUrl address = m_base.resolved(name);
        // A refused address gives an empty file name, which isn't opened and ends in the same
        // answer as a missing file.
        QFile file(allowedFile(address));
        if (!file.fileName().isEmpty() && file.open(QFile::ReadOnly))
            return type == QTextDocument::HtmlResource ? QVariant(QString::fromUtf8(file.readAll()))
                                                       : QVariant(file.readAll());
        // The browser reads this answer as HTML, hence the escaping. Other resources just stay
        // away.
        return type == QTextDocument::HtmlResource
                   ? QVariant(localizedText(u"PageNotFound"_s).toHtmlEscaped())
                   : QVariant();
    }
    void doSetSource(const QUrl &name, QTextDocument::ResourceType) override {
        // The base class asks loadResource() for the page, so the base has to be in place before
        // that call.
        m_base = name;
        // The type is fixed instead of being guessed from the file's name, because loadResource()
        // returns text and the message for a missing page only for this one.
        QTextBrowser::doSetSource(name, QTextDocument::HtmlResource);
        finishText();
    }
    void resizeEvent(QResizeEvent *event) override {
        // Keeps lines readable in wide windows. If ReadableWidth were 600, a width of 1000 would
        // leave 200 on each side, and one of 500 the Margin of 24. width() is that of the whole
        // widget, so the margins don't influence their own calculation.
        const int side = std::max(Margin, (width() - Theme::ReadableWidth) / 2);
        setViewportMargins(side, 0, side, 0);
        QTextBrowser::resizeEvent(event);
    }
    bool event(QEvent *event) override {
        const bool result = QTextBrowser::event(event);
        // In a scroll area, paintEvent() is for the viewport. The widget's own painting, where the
        // ring's sides lie in the margins, passes through here.
        if (event->type() == QEvent::Paint)
            drawRing(*this);
        return result;
    }
    void paintEvent(QPaintEvent *event) override {
        QTextBrowser::paintEvent(event);
        drawRing(*viewport());
    }
    void scrollContentsBy(int dx, int dy) override {
        QTextBrowser::scrollContentsBy(dx, dy);
        // The ring doesn't move with the text.
        if (showsRing())
            viewport()->update();
    }
    void focusInEvent(QFocusEvent *event) override {
        // Screen readers say the line that a caret comes to. For eyes, the arrow keys scroll.
        setTextInteractionFlags(Accessibility::isActive()
                                    ? Qt::TextBrowserInteraction | Qt::TextSelectableByKeyboard
                                    : Qt::TextBrowserInteraction);
        QTextBrowser::focusInEvent(event);
        // When the window or a closed popup gives the focus back, the user hasn't chosen anew, so
        // the earlier answer stands. A click hides the ring, and the Tab key shows it.
        if (event->reason() != Qt::ActiveWindowFocusReason && event->reason() != Qt::PopupFocusReason)
            m_showsFocus = event->reason() != Qt::MouseFocusReason;
        updateRing();
    }
    void focusOutEvent(QFocusEvent *event) override {
        QTextBrowser::focusOutEvent(event);
        updateRing();
    }
    void keyPressEvent(QKeyEvent *event) override {
        // From the first page, the way back leads out.
        if (event->matches(QKeySequence::Back) && !isBackwardAvailable())
            event->ignore();
        else
            QTextBrowser::keyPressEvent(event);
    }
    void changeEvent(QEvent *event) override {
        QTextBrowser::changeEvent(event);
        if (event->type() != QEvent::PaletteChange)
            return;
        // A hidden page only remembers the change and reloads when it is shown, so several changes
        // cost one reload.
        m_hasOldColors = true;
        if (isVisible())
            renewColors();
    }
    void showEvent(QShowEvent *event) override {
        QTextBrowser::showEvent(event);
        renewColors();
    }

private:
    bool showsRing() const { return m_showsFocus && hasFocus(); }
    void updateRing() {
        update();
        viewport()->update();
    }
    /// Its lines lie partly over the text, which has a widget of its own.
    void drawRing(QWidget &part) const {
        if (!showsRing())
            return;
        QPainter painter(&part);
        // The ring is laid out in the page's coordinates. With the viewport at (24, 0), the page's
        // point (6, 6) has to be painted at (-18, 6) there.
        if (&part != this)
            painter.translate(-part.pos());
        constexpr int Place = RingPlace;
        drawFocusRing(painter, QRectF(rect()).adjusted(Place, Place, -Place, -Place), Place);
    }

    /// Links keep the colour that they were read with.
    void renewColors() {
        // The flag falls even if there is nothing to reload, as with a text that came without an
        // address.
        if (std::exchange(m_hasOldColors, false) && source().isValid())
            reload();
    }

    void finishText() {
        // Scrolls away with the text.
        QTextFrameFormat frame = document()->rootFrame()->frameFormat();
        frame.setTopMargin(Margin);
        frame.setBottomMargin(Margin);
        document()->rootFrame()->setFrameFormat(frame);
        spaceLists();
    }

    /// Qt puts a list's points so close to the text that they touch it. They go with the first line's start.
    void spaceLists() {
        const QString space(QChar::Nbsp);
        for (QTextBlock block = document()->begin(); block.isValid(); block = block.next()) {
            if (!block.textList())
                continue;
            QTextCursor cursor(block);
            QTextBlockFormat format = block.blockFormat();
            // The first line starts further left by the width of one space, and the inserted space
            // fills that gap. So the point moves away while the words still line up with the lines
            // below. The space gets the plain format because its width is measured in the page's
            // font.
            format.setTextIndent(-QFontMetricsF(font()).horizontalAdvance(space));
            cursor.setBlockFormat(format);
            cursor.insertText(space, QTextCharFormat());
        }
    }

    QString m_folder;
    QUrl m_base;
    bool m_hasOldColors = false, m_showsFocus = false;
};

// The function must not be empty, since openOutside() calls it without a check.
void KTUIWebViewController::setOpener(std::function<bool(const Url &)> newOpener) {
    opener() = std::move(newOpener);
}

bool KTUIWebViewController::openOutside(const Url &url) {
    return opener()(url);
}

QWidget *KTUIWebViewController::loadView() {
    return m_page = new Page;
}

KTUIWebViewController::Page *KTUIWebViewController::page() {
    // Called for its effect: it loads the view, and with it the page, so content can be set before
    // the screen is shown.
    view();
    return m_page;
}

void KTUIWebViewController::viewDidLoad() {
    KTUIViewControllerOrientable::viewDidLoad();
    m_doneButton = make<BarButtonItem>(
        localizedText(u"DoneButtonTitle"_s), [this] { dismiss(); }, BarButtonItem::Style::Done);
    m_backButton = BarButtonItem::withIcon(
        u"chevron-left"_s, localizedText(u"BackButtonTitle"_s), [this] { backAction(); });
    m_forwardButton = BarButtonItem::withIcon(
        u"chevron-right"_s, localizedText(u"ForwardButtonTitle"_s), [this] { forwardAction(); });
    for (const auto &button : {m_backButton, m_forwardButton})
        button->setShowsTitle(false);
    QObject::connect(m_page, &QTextBrowser::historyChanged, m_page, [this] { updateButtons(); });
    QObject::connect(m_page, &QTextBrowser::sourceChanged, m_page, [this] {
        // A page without a title leaves the previous one standing.
        if (const QString title = m_page->documentTitle(); !title.isEmpty())
            setTitle(title);
    });
    updateButtons();
}

void KTUIWebViewController::updateButtons() {
    // Until the view is loaded there are neither page nor buttons. The setters just keep their
    // flags then, and viewDidLoad() applies them.
    if (!m_page)
        return;
    m_backButton->setEnabled(m_page->isBackwardAvailable());
    m_forwardButton->setEnabled(m_page->isForwardAvailable());
    const auto &item = navigationItem();
    // The button is taken away only where it stands alone, so items that somebody else has set
    // remain.
    if (m_showsDone)
        item->setRightItems({m_doneButton});
    else if (item->rightItems() == BarButtonItems{m_doneButton})
        item->setRightItems({});
    const auto space = BarButtonItem::flexibleSpace;
    if (m_showsToolbar && !item->toolbarItems().contains(m_backButton))
        item->setToolbarItems({space(), m_backButton, m_forwardButton, space()});
}

void KTUIWebViewController::setShowsDone(bool shows) {
    m_showsDone = shows;
    updateButtons();
}

void KTUIWebViewController::setShowsToolbar(bool shows) {
    m_showsToolbar = shows;
    updateButtons();
}

void KTUIWebViewController::loadURL(const Url &url) {
    if (!url.isFileUrl()) {
        openOutside(url);
        return;
    }
    // The folder comes first, as setSource() reads the file at once and asks allowedFile() for it.
    // For "/help/index.html" it is "/help".
    page()->setFolder(url.deletingLastPathComponent().path());
    page()->setSource(QUrl::fromEncoded(url.toString().toUtf8()));
}

void KTUIWebViewController::loadHTMLString(const QString &html, const Url &baseURL) {
    page()->setFolder(baseURL.isFileUrl() ? baseURL.path() : QString());
    page()->showText(html, QUrl::fromEncoded(baseURL.toString().toUtf8()));
}

void KTUIWebViewController::backAction() {
    page()->backward();
}

void KTUIWebViewController::forwardAction() {
    page()->forward();
}
