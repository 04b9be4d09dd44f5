#pragma once

#include <QTextEdit>

#include <memory>

class TextView;

/// Who watches over a text view. What it doesn't override is allowed.
class TextViewDelegate {
public:
    virtual ~TextViewDelegate() = default;
    virtual bool textViewShouldBeginEditing(TextView *) { return true; }
    virtual void textViewDidBeginEditing(TextView *) {}
    virtual void textViewDidEndEditing(TextView *) {}
    /// Before every edit by the user except undoing: `replacement` takes the place of `length` characters
    /// from `location` on. Line ends are "\n".
    virtual bool textViewShouldChangeText(
        TextView *, qsizetype /*location*/, qsizetype /*length*/, const QString & /*replacement*/) {
        return true;
    }
    virtual void textViewDidChange(TextView *) {}
    virtual void textViewDidChangeSelection(TextView *) {}
};

/// Text of several lines. All that QTextEdit has, with a delegate that can refuse edits.
class TextView : public QTextEdit {
public:
    explicit TextView(QWidget *parent = nullptr);
    void setDelegate(std::weak_ptr<TextViewDelegate> delegate) { m_delegate = std::move(delegate); }
    bool isEditing() const { return m_isEditing; }

protected:
    bool event(QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void inputMethodEvent(QInputMethodEvent *event) override;
    /// Text alone, whatever it looks like here.
    QMimeData *createMimeDataFromSelection() const override;
    void insertFromMimeData(const QMimeData *source) override;
    void dropEvent(QDropEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;

private:
    bool allows(const QTextCursor &range, const QString &replacement);
    void cutSelection(bool copies);
    bool mayBegin();
    void finishEditing();

    std::weak_ptr<TextViewDelegate> m_delegate;
    bool m_isEditing = false;
    /// Since the keyboard came, the user has changed something.
    bool m_isTyped = false;
    /// The first character that was seen before the text got another width, and how far it was scrolled then.
    int m_place = 0, m_placeScrolled = -1;
};
