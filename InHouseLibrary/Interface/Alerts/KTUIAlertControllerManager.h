#pragma once

#include "Platform/Interface/AlertController.h"

// What the dictionary of an alert in a stored action holds.
inline const QString KTUIAlertControllerManagerKeyTitle = u"title"_s;
inline const QString KTUIAlertControllerManagerKeyMessage = u"msg"_s;
inline const QString KTUIAlertControllerManagerKeyCancelTitle = u"cancel"_s;
inline const QString KTUIAlertControllerManagerKeyOtherTitle1 = u"other1"_s;
inline const QString KTUIAlertControllerManagerKeyOtherTitle2 = u"other2"_s;
inline const QString KTUIAlertControllerManagerKeyOtherTitle3 = u"other3"_s;
inline const QString KTUIAlertControllerManagerKeyImage = u"image"_s;
inline const QString KTUIAlertControllerManagerKeyActionPrefix = u"action"_s;
inline const QString KTUIAlertControllerManagerKeyCondition = u"cond"_s;

/// Tells the user something, or asks: the way in which screens and services show alerts and action sheets.
/// Main thread only.
///
/// Fill one and present it, once. It appears above whatever is on screen, after a screen that is just
/// closing. It needs no owner. Until it has gone it keeps its actions, whose handlers may therefore capture
/// it, for its text fields.
class KTUIAlertControllerManager : public Object {
public:
    using Pointer = std::shared_ptr<KTUIAlertControllerManager>;
    using Style = AlertController::Style;
    using Action = std::shared_ptr<AlertAction>;

    static Pointer alertControllerWithTitle(
        const QString &title, const QString &message, Style preferredStyle);
    /// Headed by a widget, which it takes, in place of title, message and text fields.
    static Pointer alertControllerWithTitleView(QWidget *titleView, Style preferredStyle);
    /// With "OK" alone.
    static Pointer infoAlertControllerWithTitle(const QString &title, const QString &message);
    ~KTUIAlertControllerManager() override;

    void setTitle(const QString &title) { m_title = title; }
    void setMessage(const QString &message) { m_message = message; }
    void setImage(const QImage &image) { m_image = image; }
    void setTitleView(QWidget *titleView);
    void setPreferredStyle(Style style) { m_style = style; }
    /// Called once after the alert has gone, and after the handler of what was chosen: with true if it had
    /// appeared, with false if it never could.
    void setCompletionHandler(std::function<void(bool)> handler) { m_completion = std::move(handler); }

    /// The answer can still be changed, also while the alert stands.
    Action addActionWithTitle(const QString &title, AlertAction::Style style = AlertAction::Style::Default,
        AlertAction::Handler handler = {});
    /// "Cancel", if it has no title.
    Action addCancelActionWithTitle(const QString &title = {});
    void addAction(const Action &action) { m_actions << action; }
    const QList<Action> &actions() const { return m_actions; }
    /// The configuration gets the new field.
    void addTextFieldWithConfigurationHandler(std::function<void(TextField *)> configure = {});
    /// None before it is presented.
    QList<TextField *> textFields() const;

    // An action sheet points at a button or a part of a widget, by default all of it. All answer what is or
    // will be shown. Without a controller, the active window shows it; without a window, it waits a second
    // for one.
    std::shared_ptr<AlertController> presentFromViewController(
        const std::shared_ptr<ViewController> &controller, bool animated = true);
    std::shared_ptr<AlertController> presentFromViewController(
        const std::shared_ptr<ViewController> &controller, const std::shared_ptr<BarButtonItem> &item,
        bool animated = true);
    std::shared_ptr<AlertController> presentFromViewController(
        const std::shared_ptr<ViewController> &controller, QWidget *view, const QRect &rectInView = {},
        bool animated = true);
    /// For code that has no screen of its own.
    std::shared_ptr<AlertController> tryPresentInKeyWindow() { return presentFromViewController(nullptr); }

    /// Answers as the user would, also when nothing is shown.
    void callHandlerForActionAtIndex(qsizetype index);

private:
    std::shared_ptr<AlertController> build();
    void show(const std::shared_ptr<ViewController> &controller, bool animated);
    void finish(bool hasAppeared);

    QString m_title, m_message;
    QImage m_image;
    QPointer<QWidget> m_titleView;
    Style m_style = Style::Alert;
    QList<Action> m_actions;
    QList<std::function<void(TextField *)>> m_textFieldHandlers;
    std::function<void(bool)> m_completion;
    std::shared_ptr<AlertController> m_alertController;
};
