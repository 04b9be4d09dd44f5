#pragma once

#include "Platform/Interface/Presentation.h"

#include <QImage>

class TextField;

/// One answer of an alert.
class AlertAction : public Object {
public:
    enum class Style { Default, Cancel, Destructive };
    using Handler = std::function<void(const std::shared_ptr<AlertAction> &)>;

    void init(const QString &title, Style style = Style::Default, Handler handler = {});
    const QString &title() const { return m_title; }
    Style style() const { return m_style; }
    const Handler &handler() const { return m_handler; }
    bool isEnabled() const { return m_isEnabled; }
    /// Shows at once, also while the alert stands.
    void setEnabled(bool isEnabled);
    static const QString enabledKey;
    /// Below a title view, choosing it leaves the alert standing.
    bool preventsDismissal() const { return m_preventsDismissal; }
    void setPreventsDismissal(bool prevents) { m_preventsDismissal = prevents; }

private:
    QString m_title;
    Style m_style = Style::Default;
    Handler m_handler;
    bool m_isEnabled = true, m_preventsDismissal = false;
};

/// Tells or asks something in a small window of its own. Presented like any controller.
///
/// A choice closes the alert and then calls the action's handler. Escape chooses the Cancel action, if there
/// is one. The text field has the focus, else Cancel. What is too long for the window scrolls.
class AlertController : public ViewController {
public:
    enum class Style {
        ActionSheet, ///< Points at what asked for it, where the presentation has an anchor.
        Alert,
    };
    void init(const QString &title, const QString &message, Style style = Style::Alert);

    const QString &message() const { return m_message; }
    /// Before it is shown.
    void setMessage(const QString &message) { m_message = message; }
    void setImage(const QImage &image) { m_image = image; }
    /// In place of title, picture, message and text fields. The user can then leave without an answer. The
    /// alert takes it.
    void setTitleView(QWidget *titleView);
    Style preferredStyle() const { return m_style; }
    void addAction(const std::shared_ptr<AlertAction> &action) { m_actions << action; }
    const QList<std::shared_ptr<AlertAction>> &actions() const { return m_actions; }
    /// The configuration gets the new field.
    void addTextField(const std::function<void(TextField *)> &configure = {});
    const QList<TextField *> &textFields() const { return m_textFields; }
    /// What pressing the action's button does.
    void choose(const std::shared_ptr<AlertAction> &action);

protected:
    QWidget *loadView() override;
    void preparePresentation(Presentation &presentation) override;
    void viewWillAppear(bool animated) override;

private:
    std::shared_ptr<AlertAction> cancelAction() const;
    /// Everything above the answers; null when there is nothing.
    QWidget *makeHead();
    QWidget *makeButton(const std::shared_ptr<AlertAction> &action);

    QString m_message;
    QImage m_image;
    Style m_style = Style::Alert;
    QList<std::shared_ptr<AlertAction>> m_actions;
    QList<TextField *> m_textFields;
    std::unique_ptr<QWidget> m_fieldOwner;
    QPointer<QWidget> m_titleView, m_firstFocus;
};
