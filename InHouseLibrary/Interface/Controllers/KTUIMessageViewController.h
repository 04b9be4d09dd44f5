#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "InHouseLibrary/Interface/Controls/Progress/ProgressFollower.h"
#include "Platform/Interface/Animation.h"

class KTUIMessageView;
class KTUIPageControl;

// What the description of a message holds. Texts are keys of the string tables.

/// A KTUIMessageViewController::MessageType.
inline const QString KTUIMessageViewControllerDictionaryKeyType = u"type"_s;
inline const QString KTUIMessageViewControllerDictionaryKeyTitle = u"title"_s;
inline const QString KTUIMessageViewControllerDictionaryKeyMessage = u"msg"_s;
/// A QImage, or the name of one in the application's bundle.
inline const QString KTUIMessageViewControllerDictionaryKeyImage = u"image"_s;
/// The KTNSProgress that the message waits for, as ObjectPointer.
inline const QString KTUIMessageViewControllerDictionaryKeyProgress = u"progress"_s;
inline const QString KTUIMessageViewControllerDictionaryKeyAcceptButtonTitle = u"other1"_s;
/// For a message with one answer, that one's title.
inline const QString KTUIMessageViewControllerDictionaryKeyDeclineButtonTitle = u"other2"_s;
// The place of the next message after each event.
inline const QString KTUIMessageViewControllerDictionaryKeyNextIdentifierAcceptButtonPressed = u"action1"_s;
inline const QString KTUIMessageViewControllerDictionaryKeyNextIdentifierDeclineButtonPressed = u"action2"_s;
inline const QString KTUIMessageViewControllerDictionaryKeyNextIdentifierProgressFinished = u"actionP"_s;

/// Shows one message after the other: news, questions, waits. Each event leads to the next message, or ends
/// the screen when there is none. Main thread only.
class KTUIMessageViewController : public KTUIViewControllerOrientable {
public:
    using Description = QVariantMap;
    enum MessageType : qint64 {
        Information = 1, ///< With one answer.
        Question = 2,
        CancelableWait = 4,
        Wait = 5,
        Bare = 6, ///< The custom view has its own controls.
    };
    enum class Event {
        Declined, ///< Also cancelled, dismissed or turned to the next page.
        Accepted,
        ProgressFinished,
    };
    static constexpr qint64 NoMessage = -1;

    void init() {}
    const QList<Description> &messageDescriptions() const { return m_descriptions; }
    void setMessageDescriptions(const QList<Description> &descriptions);
    /// The place of the message that is shown.
    qint64 currentMessageIdentifier() const { return m_current; }
    void setCurrentMessageIdentifier(qint64 identifier, bool animated = false);

    /// With more than one, there are dots, and the user can turn to the next page.
    void setNumberOfPages(int count);
    void setScrollEnabled(bool isEnabled);
    void setPageControlHidden(bool isHidden);

    void startAnimatingAcceptButtonActivity();
    void stopAnimatingAcceptButtonActivity();
    KTUIMessageView *currentMessageView();

protected:
    // What subclasses may answer in place of the descriptions.
    virtual Description messageDescriptionForMessageIdentifier(qint64 identifier) const;
    virtual qint64 messageTypeForMessageIdentifier(qint64 identifier) const;
    virtual QString titleForMessageIdentifier(qint64 identifier) const;
    virtual QString messageForMessageIdentifier(qint64 identifier) const;
    virtual QString acceptButtonTitleForMessageIdentifier(qint64 identifier) const;
    virtual QString declineButtonTitleForMessageIdentifier(qint64 identifier) const;
    virtual QImage imageForMessageIdentifier(qint64 identifier) const;
    virtual KTNSProgress::Pointer progressForMessageIdentifier(qint64 identifier) const;
    virtual int pageIndexForMessageIdentifier(qint64 identifier) const { return int(identifier) - 1; }
    /// Made anew for each showing; may use the view's parts.
    virtual QWidget *customViewForMessageIdentifier(qint64 /*identifier*/, KTUIMessageView *) {
        return nullptr;
    }
    virtual QString actionKeyForEventType(Event event) const;
    /// NoMessage ends the screen.
    virtual qint64 messageIdentifierAfterIdentifier(qint64 identifier, Event event) const;
    virtual void didReceiveEventType(Event event);
    virtual void willShowMessageWithIdentifier(qint64 identifier);

    QString pageViewName() const override { return u"Welcome"_s; }
    QWidget *loadView() override;
    void viewDidLoad() override;
    void viewDidAppear(bool animated) override;
    void preparePresentation(Presentation &presentation) override;

private:
    class Pages;
    void showMessage(qint64 identifier, KTUIMessageView *view);
    void follow(const KTNSProgress::Pointer &progress);
    void progressDidChange();
    void progressDidFinish();
    /// By a press, which counts only while a message stands still.
    void answer(Event event);
    bool shouldEnd();
    /// So that Return answers.
    void focusFirstAnswer(Qt::FocusReason reason);

    QList<Description> m_descriptions;
    qint64 m_current = 0;
    int m_numberOfPages = 0;
    bool m_isScrollEnabled = false, m_isPageControlHidden = true, m_isDone = false;
    QPointer<Pages> m_pages;
    KTUIPageControl *m_pageControl = nullptr;
    KTNSProgress::Pointer m_progress;
    ProgressFollower m_follower;
};
