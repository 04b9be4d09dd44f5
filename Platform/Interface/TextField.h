#pragma once

#include "Platform/Interface/Theme.h"

#include <QLineEdit>

#include <memory>

class TextField;

/// Who watches over a text field. What it doesn't override is allowed.
class TextFieldDelegate {
public:
    virtual ~TextFieldDelegate() = default;
    /// Asked when a press would begin editing. When this refuses, the press goes to what lies beneath.
    virtual bool textFieldShouldBeginEditing(TextField *) { return true; }
    virtual void textFieldDidBeginEditing(TextField *) {}
    virtual void textFieldDidEndEditing(TextField *) {}
    /// Before every edit by the user, pasting, dropping and undoing included: `replacement` takes the place
    /// of `length` characters from `location` on.
    virtual bool textFieldShouldChangeCharacters(
        TextField *, qsizetype /*location*/, qsizetype /*length*/, const QString & /*replacement*/) {
        return true;
    }
    virtual void textFieldDidChange(TextField *) {}
    /// The clear button was pressed.
    virtual bool textFieldShouldClear(TextField *) { return true; }
    /// Return was pressed. Editing goes on unless the delegate ends it.
    virtual bool textFieldShouldReturn(TextField *) { return true; }
};

/// One line of text. All that QLineEdit has, with a delegate that can refuse every edit.
class TextField : public QLineEdit {
public:
    enum class ViewMode { Never, WhileEditing, UnlessEditing, Always };

    explicit TextField(QWidget *parent = nullptr);
    void setDelegate(std::weak_ptr<TextFieldDelegate> delegate) { m_delegate = std::move(delegate); }
    std::shared_ptr<TextFieldDelegate> delegate() const { return m_delegate.lock(); }

    /// By code: the delegate isn't asked.
    void setText(const QString &text);
    bool isEditing() const { return m_isEditing; }
    void beginEditing();
    void endEditing();

    void setClearButtonMode(ViewMode mode);
    /// Views beside the text belong to the field from then on. Null for none.
    void setLeftView(QWidget *view, ViewMode mode = ViewMode::Always);
    void setRightView(QWidget *view, ViewMode mode = ViewMode::Always);
    QWidget *leftView() const { return m_left.view; }
    QWidget *rightView() const { return m_right.view; }
    /// Of a text that isn't being edited.
    void setTextColor(Theme::Color color);
    /// What stands for the text where that has no room, unless it is being edited. Until the text changes.
    void setShorterText(const QString &text);
    /// A faint rounded ground, as search fields have. Without it there is none.
    void setGround(bool hasGround);

    QSize sizeHint() const override;

protected:
    bool event(QEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void inputMethodEvent(QInputMethodEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    /// Where the text may stand; the views beside it are taken off already.
    virtual QRect textRect() const;
    void layoutViews();

private:
    void finishEditing();
    class Guard;
    struct SideView {
        QWidget *view = nullptr;
        ViewMode mode = ViewMode::Never;
    };
    bool allows(const QString &text);
    bool shows(ViewMode mode) const;
    void textDidChange(const QString &text);
    void clearByButton();

    std::weak_ptr<TextFieldDelegate> m_delegate;
    QString m_lastText;
    SideView m_left, m_right, m_clear;
    enum class Press {
        Inside,
        Finger, ///< Sets the caret when it is lifted, unless it scrolls what is around the field.
        Held,   ///< It has opened the text's menu.
        Beneath,
    };
    Press m_press = Press::Inside;
    QPoint m_pressPlace;
    Theme::Color m_textColor = Theme::Color::Label;
    QString m_shorterText;
    bool m_isSetting = false, m_isRefused = false, m_isEditing = false, m_isComposing = false,
         m_hasGround = false, m_showsFocus = false;
};
