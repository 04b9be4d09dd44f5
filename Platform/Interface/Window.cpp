#include "Platform/Interface/Window.h"

#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Interface/FocusChain.h"
#include "Platform/Interface/Hover.h"
#include "Platform/Interface/PresentationHost.h"
#include "Platform/Interface/SecondPress.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Interface/Typing.h"
#include "Platform/Linux/ActivationToken.h"
#include "Platform/Linux/FileDialogs.h"
#include "Platform/Linux/PortalRequest.h"
#include "Platform/Linux/X11Desktop.h"

#include <QApplication>
#include <QCloseEvent>
#include <QDialog>
#include <QPainter>
#include <QScopedValueRollback>
#include <QShortcut>
#include <QToolTip>
#include <QWindow>

namespace {
// The window that was active last comes last.
QList<Window *> &windows() {
    static QList<Window *> windows;
    return windows;
}

bool isOnWayland() {
    return QGuiApplication::platformName().startsWith(u"wayland");
}

bool hasToken() {
    return !qEnvironmentVariableIsEmpty(activationTokenKey);
}
} // namespace

Window::Window(QWidget *parent)
    : QWidget(parent, Qt::Window) {
    Accessibility::install();
    hideFocusAfterPresses();
    Hover::watch();
    SecondPress::watch();
    Typing::watch();
    windows().prepend(this);
    new QShortcut(QuitKeys, this, qApp, &QApplication::closeAllWindows);
    // A key that is held too long closes a sheet, but not the window, too.
    auto *close = new QShortcut(CloseKeys, this, this, &QWidget::close);
    close->setAutoRepeat(false);
}

Window::~Window() {
    windows().removeOne(this);
    endPresentations();
    setRootViewController(nullptr);
}

void Window::setVisible(bool isVisible) {
    const bool isNew = isVisible && !this->isVisible();
    QWidget::setVisible(isVisible);
    // The launcher waits for this: a phone's covers the window with a picture until then.
    if (isNew && isOnWayland() && hasToken())
        activateWindow();
}

void Window::bringToFront() {
    const bool isBehind = isOnWayland() && isVisible() && !isActiveWindow();
    // Without a token, Wayland's shells bring only new windows to the front.
    const QScopedValueRollback renewed(m_isRenewed, isBehind && !hasToken());
    if (m_isRenewed)
        hide();
    // They refuse one that was meant for another start, as a terminal may pass on.
    constexpr double enoughForToken = 0.5;
    if (isBehind && hasToken())
        m_secondTry = MainLoop::shared().after(enoughForToken, [this] {
            if (!isActiveWindow())
                bringToFront();
        });
    setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    raise();
    activateWindow();
    X11Desktop::activate(winId());
}

Window *Window::keyWindow() {
    for (auto window = windows().rbegin(); window != windows().rend(); ++window) {
        if ((*window)->isVisible())
            return *window;
    }
    return nullptr;
}

Window *Window::around(const QWidget *view) {
    return view ? dynamic_cast<Window *>(view->window()) : nullptr;
}

bool Window::covers(const QWidget *view) const {
    const PresentationHost *top = topHost();
    while (view && view->parentWidget() != this)
        view = view->parentWidget();
    // What comes later lies above.
    const QObjectList &parts = children();
    return top && view && parts.indexOf(view) < parts.indexOf(top);
}

bool Window::leavesFree(const QWidget *view) const {
    const PresentationHost *top = topHost();
    const QWidget *free = top ? top->freeView() : nullptr;
    return free && (free == view || free->isAncestorOf(view));
}

PresentationHost *Window::topHost() const {
    for (auto presentation = m_presentations.rbegin(); presentation != m_presentations.rend();
         ++presentation) {
        if ((*presentation)->m_host)
            return (*presentation)->m_host;
    }
    return nullptr;
}

std::shared_ptr<ViewController> Window::topViewController() const {
    return m_presentations.isEmpty() ? m_root : m_presentations.back()->presentedController();
}

void Window::setRootViewController(const std::shared_ptr<ViewController> &controller) {
    if (controller == m_root)
        return;
    if (const auto old = std::exchange(m_root, nullptr)) {
        old->beginDisappearing(Departure::Removed, false);
        old->endAppearanceChange();
        if (old->isViewLoaded()) {
            old->view()->hide();
            old->view()->setParent(nullptr);
        }
        old->leaveSoon();
    }
    m_root = controller;
    if (!controller)
        return;
    controller->view()->setParent(this);
    controller->view()->lower();
    layOut();
    controller->view()->show();
    if (isVisible()) {
        controller->beginAppearing(false);
        controller->endAppearanceChange();
    }
}

void Window::layOut() {
    if (m_root)
        m_root->view()->setGeometry(rect());
    for (const auto &presentation : m_presentations) {
        if (presentation->m_host)
            presentation->m_host->layOut();
    }
}

void Window::showWaiting() {
    while (!m_waiting.isEmpty()) {
        const bool isClosing = std::any_of(m_presentations.begin(), m_presentations.end(),
            [](const auto &presentation) { return presentation->isEnding(); });
        if (isClosing || isLocked())
            return;
        m_waiting.takeFirst()->show();
    }
}

bool Window::isLocked() const {
    return std::any_of(m_presentations.begin(), m_presentations.end(),
        [](const auto &presentation) { return presentation->style() == Presentation::Style::Lock; });
}

void Window::closeMenus() {
    while (QWidget *popup = QApplication::activePopupWidget()) {
        popup->close();
        if (QApplication::activePopupWidget() == popup)
            break;
    }
}

void Window::closeLooseWindows() {
    QToolTip::hideText();
    closeMenus();
    for (QWidget *window : QApplication::topLevelWidgets()) {
        if (auto *dialog = qobject_cast<QDialog *>(window); dialog && dialog->isVisible())
            dialog->reject();
    }
    FileDialogs::closePortalDialogs();
    PortalRequest::cancelAll();
}

void Window::endPresentations() {
    while (!m_waiting.isEmpty())
        m_waiting.takeLast()->end(Presentation::End::WindowClosed, false);
    while (!m_presentations.isEmpty())
        m_presentations.takeLast()->end(Presentation::End::WindowClosed, false);
}

bool Window::focusNextPrevChild(bool next) {
    if (auto *host = topHost())
        return host->focusNextPrevChild(next);
    QWidget *focused = focusWidget();
    return moveFocus({this}, focused ? focused : this, next);
}

void Window::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    // A phone was turned: what they belong to has moved away, if it's still seen.
    if (event->size().width() != event->oldSize().width())
        closeMenus();
    layOut();
}

void Window::showEvent(QShowEvent *event) {
    QWidget::showEvent(event);
    // Else Qt chooses the first field, as if the user were about to type there.
    if (!focusWidget())
        setFocus(Qt::OtherFocusReason);
    if (event->spontaneous() || !m_root || m_isRenewed)
        return;
    m_root->beginAppearing(false);
    m_root->endAppearanceChange();
}

void Window::hideEvent(QHideEvent *event) {
    QWidget::hideEvent(event);
    if (event->spontaneous() || !m_root || m_isRenewed)
        return;
    m_root->beginDisappearing(Departure::Removed, false);
    m_root->endAppearanceChange();
}

void Window::closeEvent(QCloseEvent *event) {
    endPresentations();
    event->accept();
}

void Window::changeEvent(QEvent *event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::ActivationChange && isActiveWindow()) {
        windows().removeOne(this);
        windows() << this;
    }
    // Where Wayland's shell draws no title bar, Qt does.
    QWindow *frame = windowHandle();
    if (!frame || !isOnWayland())
        return;
    // A phone's shell shows one window at a time, and has its own ways to leave and close it.
    if (event->type() == QEvent::WindowStateChange) {
        const QSize whole = frame->frameGeometry().size();
        const bool isAlone = isMaximized() && idiomForScreen(screen()->size()) == DeviceIdiom::Phone;
        frame->setFlag(Qt::FramelessWindowHint, isAlone);
        if (isAlone)
            frame->resize(whole);
    }
    // It keeps the colours that there were when it was made.
    if (event->type() == QEvent::PaletteChange && !frame->frameMargins().isNull()) {
        const Qt::WindowFlags flags = frame->flags();
        frame->setFlags(flags | Qt::FramelessWindowHint);
        frame->setFlags(flags);
    }
}

void Window::paintEvent(QPaintEvent *) {
    QPainter(this).fillRect(rect(), Theme::color(Theme::Color::SecondaryBackground));
}
