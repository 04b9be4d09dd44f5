#pragma once

#include <QImage>
#include <QPointer>
#include <QWidget>

class ActivityIndicator;
class Button;
class ProgressBar;
class QLabel;

/// One message that fills a screen: picture, title and text in the middle, its answers at the foot.
class KTUIMessageView : public QWidget {
public:
    explicit KTUIMessageView(QWidget *parent = nullptr);

    void setTitle(const QString &title);
    void setMessage(const QString &message);
    /// Shown in its own size, if there is room.
    void setImage(const QImage &image);
    /// Fills the view behind everything else. The view owns it; null takes the last one away.
    void setCustomView(QWidget *view);

    QLabel *titleLabel() const { return m_titleLabel; }
    QLabel *messageLabel() const { return m_messageLabel; }
    QLabel *imageView() const { return m_imageView; }
    ProgressBar *progressView() const { return m_progressView; }
    Button *acceptButton() const { return m_acceptButton; }
    /// Beside the accept button's title, while the answer is being worked on.
    ActivityIndicator *acceptButtonActivity() const { return m_acceptButtonActivity; }
    Button *declineButton() const { return m_declineButton; }
    /// In the place of the two others.
    Button *cancelButton() const { return m_cancelButton; }

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    QLabel *m_titleLabel, *m_messageLabel, *m_imageView;
    ProgressBar *m_progressView;
    Button *m_acceptButton, *m_declineButton, *m_cancelButton;
    ActivityIndicator *m_acceptButtonActivity;
    QPointer<QWidget> m_customView;
};
