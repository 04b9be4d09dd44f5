#pragma once

#include "Platform/Interface/ViewController.h"

#include <QPointer>
#include <QVariant>

inline const QString KTUIActivitySaveActivityType = u"com.vexmora.ktlibrary.activity.save"_s;
inline const QString KTUIActivityCopyActivityType = u"com.vexmora.ktlibrary.activity.copy"_s;
inline const QString KTUIActivityDeleteActivityType = u"com.vexmora.ktlibrary.activity.delete"_s;
inline const QString KTUIActivityEditActivityType = u"com.vexmora.ktlibrary.activity.edit"_s;
inline const QString KTUIActivityOpenInNewPageActivityType =
    u"com.vexmora.ktlibrary.activity.openInNewPage"_s;
inline const QString KTUIActivityDetailsActivityType = u"com.vexmora.ktlibrary.activity.details"_s;
inline const QString KTUIActivityOpenInAppActivityType = u"com.vexmora.ktlibrary.activity.openInApp"_s;

/// Something that can be done with what is shared. Main thread only.
///
/// Items are URLs, texts, or widgets as QPointer<QWidget>.
class KTUIActivity : public Object {
public:
    using Pointer = std::shared_ptr<KTUIActivity>;
    using Handler = std::function<void(const Pointer &activity, const QVariantList &items)>;

    /// `image` names an icon.
    void init(const QString &type, const QString &title, const QString &image, const Handler &handler);
    static Pointer activityForDeleting(const Handler &handler);
    static Pointer activityForEditing(const Handler &handler);
    static Pointer activityForOpeningInNewPage(const Handler &handler);
    static Pointer activityForDetails(const Handler &handler);

    const QString &activityType() const { return m_type; }
    const QString &activityTitle() const { return m_title; }
    const QString &activityImage() const { return m_image; }
    const QVariantList &activityItems() const { return m_items; }
    void setPerformHandler(const Handler &handler) { m_handler = handler; }
    /// Else only with URLs.
    void setCanPerformWithAnyItems(bool canPerform) { m_canPerformWithAnyItems = canPerform; }
    bool canPerformWithAnyItems() const { return m_canPerformWithAnyItems; }
    /// The screen that the activity was chosen on is gone when the handler runs.
    void setFinishActivityBeforeCallingHandler(bool finishes) { m_finishesBefore = finishes; }

    // Where it was chosen.
    QWidget *relatedView() const { return m_view; }
    void setRelatedView(QWidget *view) { m_view = view; }
    std::shared_ptr<BarButtonItem> relatedBarButtonItem() const { return m_barButtonItem.lock(); }
    void setRelatedBarButtonItem(const std::shared_ptr<BarButtonItem> &item) { m_barButtonItem = item; }
    std::shared_ptr<ViewController> resolvedPresentingViewController() const;

    virtual bool canPerformWithActivityItems(const QVariantList &items) const;
    void prepareWithActivityItems(const QVariantList &items) { m_items = items; }
    void performActivity();
    /// Called by a handler when its work is over, unless the activity finished before.
    void activityDidFinish(bool completed);
    void setFinishHandler(std::function<void(bool completed)> handler) { m_finished = std::move(handler); }

private:
    QString m_type, m_title, m_image;
    Handler m_handler;
    QVariantList m_items;
    QPointer<QWidget> m_view;
    std::weak_ptr<BarButtonItem> m_barButtonItem;
    std::function<void(bool)> m_finished;
    bool m_canPerformWithAnyItems = false, m_finishesBefore = false;
};

/// Prints one text, any number of PDF documents and pictures, or one widget.
class KTUIPrintActivity : public KTUIActivity {
public:
    void init();
    static Pointer activityForPrintingFromBarButtonItem(const std::shared_ptr<BarButtonItem> &item);
    static Pointer activityForPrintingFromView(QWidget *view);
    static const QStringList &acceptedTextFileExtensions();
    static const QStringList &acceptedNativeFileExtensions();

    bool canPerformWithActivityItems(const QVariantList &items) const override;
    /// Asks for the printer.
    void showPrintController(const QVariantList &items);
    static QString jobName(const QVariantList &items);
};

class QMenu;

/// What can be done with files and texts: saving, copying, and activities.
///
/// One thing may be both, a file and its text: files are saved, and whoever pastes takes what suits.
struct KTUISharingMenu {
    /// Adds what suits the items: actions whose data() is the activity's type. What belongs to them can be
    /// `kept` until they were saved, and for as long as the clipboard has them.
    static void fill(QMenu &menu, const QVariantList &items, const QList<KTUIActivity::Pointer> &activities,
        QWidget *relatedView, const std::shared_ptr<void> &kept = {});
    /// Opens a menu of its own beside the view, which goes when it's closed.
    static QMenu *present(const QVariantList &items, const QList<KTUIActivity::Pointer> &activities,
        QWidget *relatedView, const std::shared_ptr<void> &kept = {});
};
