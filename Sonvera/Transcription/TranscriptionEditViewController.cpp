#include "Sonvera/Transcription/TranscriptionEditViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Controls/KTUILabel.h"
#include "InHouseLibrary/Interface/Controls/Sharing/KTUIActivity.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Transcription/TranscriptDocument.h"

#include <QLayout>
#include <QMenu>
#include <QScrollBar>
#include <QTextFrame>

using Editor = TranscriptionEditViewController;

namespace {
/// A phone has none, whichever way it's held.
bool hasRoom() {
    const auto *window = Window::keyWindow();
    return window && window->width() >= Theme::CompactWidth && window->height() >= Theme::CompactHeight;
}
} // namespace

void registerTranscriptionEditor() {
    ClassRegistry::shared().add(
        "TranscriptionEditViewController", [] { return make<Editor>(); }, KTUIControllerPurpose);
}

void Editor::init(const SVTranscription &transcription) {
    setTitle(localizedText("Property-Transcription"));
    setPreferredContentSize({640, 640});
    m_deleteItem =
        BarButtonItem::withIcon("trash", localizedText("DeleteButtonTitle"), [this] { deleteAction(); });
    m_shareItem = BarButtonItem::withIcon("share", localizedText("Send"), [this] { shareAction(); });
    for (const auto &item : {m_deleteItem, m_shareItem})
        item->setShowsTitle(false);
    m_transcribeItem =
        make<BarButtonItem>(localizedText("Button-Transcribe"), [this] { transcribeAction(); });
    m_stopItem =
        make<BarButtonItem>(localizedText("Button-CancelTranscription"), [this] { transcribeAction(); });
    setRightBarButtonItems(
        BarButtonItems{make<BarButtonItem>(
            localizedText("DoneButtonTitle"), [this] { doneAction(); }, BarButtonItem::Style::Done)},
        0);
    setIntialTranscription(transcription);
}

void Editor::KT_awakeWithContext(const QVariant &context) {
    if (context.metaType() == QMetaType::fromType<SVTranscription>())
        setIntialTranscription(context.value<SVTranscription>());
}

QWidget *Editor::loadView() {
    constexpr int height = 2;
    QWidget *view = TextEditViewController::loadView();
    auto *layout = static_cast<QBoxLayout *>(view->layout());
    m_waitLabel = KTUILabel::forEmptyList({});
    layout->insertWidget(0, m_waitLabel);
    m_progressView = new ProgressBar(view);
    m_progressView->setFixedHeight(height);
    m_progressView->setAccessibleName(localizedText("Button-Transcribe"));
    m_progressView->hide();
    layout->addWidget(m_progressView);
    return view;
}

void Editor::viewDidLoad() {
    TextEditViewController::viewDidLoad();
    show(std::exchange(m_latestTranscription, {}));
    updateViewForState();
}

void Editor::viewWillAppear(bool animated) {
    TextEditViewController::viewWillAppear(animated);
    const auto around = navigationController();
    if (!around || std::exchange(m_isPresentationSetUp, true))
        return;
    around->presentation()->setShouldEnd([weak = std::weak_ptr(sharedFrom(this))] {
        const auto self = weak.lock();
        if (!self || !self->m_isDirty)
            return true;
        if (self->m_transcriptionProgress)
            self->doneAction();
        else
            self->cancelAction();
        return false;
    });
    around->presentation()->addEndHandler(whileAlive(this, [](Editor &self, Presentation::End how) {
        if (!self.m_isDirty || how != Presentation::End::WindowClosed)
            return;
        // Nobody was asked whether all of it may go.
        if (self.text().trimmed().isEmpty())
            self.discardChanges();
        if (self.m_isDirty)
            self.doneAction();
    }));
}

void Editor::viewDidAppear(bool animated) {
    TextEditViewController::viewDidAppear(animated);
    // Where there is little room, a keyboard on the screen would cover what is to be read.
    if (!std::exchange(m_hasAppeared, true) && (hasRoom() || textView()->document()->isEmpty()))
        textView()->setFocus(Qt::OtherFocusReason);
}

// The text

void Editor::show(const SVTranscription &transcription) {
    const auto former = std::exchange(m_latestTranscription, transcription).segments();
    if (!isViewLoaded())
        return;
    const auto segments = transcription.segments();
    auto *shown = textView()->document();
    // While it's being made, the text only grows, and whoever reads it stays where they are.
    if (!former.isEmpty() && !shown->isModified() && former.size() <= segments.size() &&
        std::equal(former.begin(), former.end(), segments.begin())) {
        if (former.size() < segments.size())
            appendTranscription(*shown, transcription, former.size());
        return;
    }
    // A document that nobody sees yet is filled much sooner. It belongs to whom the former one does, who
    // deletes that.
    auto *document = new QTextDocument(shown->parent());
    document->setDefaultFont(textView()->font());
    document->setDocumentMargin(Theme::OuterMargin);
    if (hasRoom()) {
        constexpr int margin = 28;
        QTextFrameFormat frame = document->rootFrame()->frameFormat();
        frame.setLeftMargin(margin);
        frame.setRightMargin(margin);
        document->rootFrame()->setFrameFormat(frame);
    }
    appendTranscription(*document, transcription);
    textView()->setDocument(document);
    updateViewForState();
}

void Editor::setIntialTranscription(const SVTranscription &transcription) {
    m_intialTranscription = transcription;
    m_newTranscription = {};
    show(transcription);
    setDirty(false);
}

SVTranscription Editor::transcription() const {
    if (!textView() || !textView()->document()->isModified())
        return m_latestTranscription;
    return SVTranscription::transcriptionForAttributedString(
        textOfTranscription(*textView()->document(), m_latestTranscription), m_latestTranscription);
}

void Editor::setTranscription(const SVTranscription &transcription) {
    m_newTranscription = transcription;
    show(transcription);
    setDirty(true);
}

void Editor::textViewDidChange(TextView *) {
    const auto *document = textView()->document();
    // The screen's own changes can't be undone. The user's first one can, and that is another one.
    if (!document->isUndoRedoEnabled() || (!document->isModified() && !document->isRedoAvailable()))
        return;
    beginChanging();
    didModify();
    updateViewForState();
}

void Editor::showWordsAt(double seconds) {
    if (!isViewLoaded())
        return;
    if (!m_latestTranscription.hasTimes()) {
        // Whoever has typed it goes on there. On a phone, it's read first.
        if (hasRoom())
            textView()->moveCursor(QTextCursor::End);
        return;
    }
    QTextCursor cursor(textView()->document());
    cursor.setPosition(placeOfWords(*textView()->document(), m_latestTranscription, seconds));
    textView()->setTextCursor(cursor);
    // Below what was said just before.
    auto *scrollBar = textView()->verticalScrollBar();
    scrollBar->setValue(
        scrollBar->value() + textView()->cursorRect().top() - textView()->viewport()->height() / 3);
}

void Editor::pasteTranscript(qsizetype location, qsizetype length, const QString &transcript) {
    const SVTranscription pasted = SVTranscription::transcriptionForVTTString(transcript);
    if (pasted.isEmpty())
        return;
    replaceText(location, length, {});
    beginChanging();
    show(transcription().transcriptionByMergingTranscription(pasted));
    didModify();
}

// The state

void Editor::setDirty(bool isDirty) {
    if (std::exchange(m_isDirty, isDirty) != isDirty)
        updateViewForState();
}

void Editor::beginChanging() {
    if (m_isDirty)
        return;
    setDirty(true);
    if (const auto delegate = m_delegate.lock())
        delegate->transcriptionEditControllerDidStartModifyingTranscription(this);
}

void Editor::didModify() {
    if (const auto delegate = m_delegate.lock())
        delegate->transcriptionEditControllerDidModifyTranscription(this);
}

void Editor::updateViewForState() {
    if (!isViewLoaded())
        return;
    // Loading takes a moment, and can't be stopped.
    const bool isTranscribing = isWaiting() && m_transcriptionProgress->isCancelable();
    const bool hasText = !textView()->document()->isEmpty();
    const auto space = [] { return BarButtonItem::flexibleSpace(); };
    m_deleteItem->setEnabled(hasText && !m_isDirty && !isWaiting());
    m_transcribeItem->setEnabled(!isWaiting());
    m_shareItem->setEnabled(hasText && !isWaiting());
    if (navigationItem()->toolbarItems().contains(m_stopItem) != isTranscribing ||
        navigationItem()->toolbarItems().isEmpty())
        navigationItem()->setToolbarItems(
            isTranscribing ? BarButtonItems{space(), m_stopItem, space()}
                           : BarButtonItems{m_deleteItem, space(), m_transcribeItem, space(), m_shareItem});
    const bool canCancel = m_isDirty && !m_transcriptionProgress;
    if (navigationItem()->leftItems().isEmpty() == canCancel)
        setLeftBarButtonItems(canCancel ? BarButtonItems{make<BarButtonItem>(
                                              localizedText("CancelButtonTitle"), [this] { cancelAction(); })}
                                        : BarButtonItems(),
            0);
    if (textView()->isReadOnly() != isWaiting()) {
        textView()->setReadOnly(isWaiting());
        // The button that had the keyboard before the service was chosen has gone meanwhile, and the sheet
        // has it.
        const QWidget *focused = view()->window()->focusWidget();
        if (!isWaiting() && focused && focused->isAncestorOf(textView()) && !isCompact())
            textView()->setFocus(Qt::OtherFocusReason);
    }
    textView()->setPlaceholderText(isWaiting() ? QString() : localizedText("Transcript-Empty"));
    m_progressView->setVisible(isTranscribing);
    updateProgressView();
}

void Editor::updateProgressView() {
    if (!m_progressView)
        return;
    if (m_transcriptionProgress)
        m_progressView->setProgress(m_transcriptionProgress->currentProgressPercentage());
    // What takes longer than loading says why nobody can write yet, also above a text.
    const auto delegate = m_delegate.lock();
    m_waitLabel->setText(!isWaiting()                               ? QString()
                         : !m_transcriptionProgress->isCancelable() ? m_transcriptionProgress->name()
                         : delegate ? delegate->transcriptionEditControllerReasonToWait(this)
                                    : QString());
    m_waitLabel->setVisible(!m_waitLabel->text().isEmpty());
}

void Editor::setTranscriptionProgress(const KTNSProgress::Pointer &progress) {
    if (progress == m_transcriptionProgress)
        return;
    if (m_transcriptionProgress)
        m_transcriptionProgress->removeProgressListeningDelegate(sharedFrom(this));
    m_transcriptionProgress = progress;
    updateViewForState();
    if (progress)
        progress->addProgressListeningDelegate(sharedFrom(this));
}

void Editor::progressDidFinish(const KTNSProgress::Pointer &progress) {
    MainLoop::shared().post([self = sharedFrom(this), progress] {
        if (self->m_transcriptionProgress == progress)
            self->setTranscriptionProgress(nullptr);
    });
}

void Editor::progressDidIncreaseBy(const KTNSProgress::Pointer &, float) {
    MainLoop::shared().post([self = sharedFrom(this)] { self->updateProgressView(); });
}

void Editor::progressDidUpdateMaxProgress(const KTNSProgress::Pointer &, float) {
    MainLoop::shared().post([self = sharedFrom(this)] { self->updateProgressView(); });
}

// Buttons

void Editor::doneAction() {
    const auto delegate = m_delegate.lock();
    if (!delegate)
        return;
    if (!std::exchange(m_isDirty, false))
        return delegate->transcriptionEditControllerDidCancel(this);
    const SVTranscription edited = transcription();
    delegate->transcriptionEditControllerDidFinish(this, edited.isEmpty() ? SVTranscription() : edited);
}

bool Editor::hasChangesOfNew() const {
    return !m_newTranscription.isNull() &&
           (textView()->document()->isModified() || m_latestTranscription != m_newTranscription);
}

void Editor::cancelAction() {
    // Speech recognition may have ended while nobody was there. Who has undone something was.
    const bool isNew =
        !m_newTranscription.isNull() && !hasChangesOfNew() && !textView()->document()->isRedoAvailable();
    const auto question = KTUIAlertControllerManager::alertControllerWithTitle(
        localizedText(isNew ? "Transcript-KeepNew" : "Bookmark-Changes"), {},
        KTUIAlertControllerManager::Style::Alert);
    question->addActionWithTitle(
        localizedText("Bookmark-Keep"), AlertAction::Style::Default, whileAlive(this, &Editor::doneAction));
    question->addActionWithTitle(localizedText("Bookmark-Discard"), AlertAction::Style::Destructive,
        whileAlive(this, &Editor::discardChanges));
    question->addCancelActionWithTitle();
    question->presentFromViewController(sharedFrom(this));
}

void Editor::discardChanges() {
    // What has just been recognised isn't the user's change, and may have taken an hour.
    if (hasChangesOfNew()) {
        show(m_newTranscription);
        return didModify();
    }
    m_isDirty = false;
    if (const auto delegate = m_delegate.lock())
        delegate->transcriptionEditControllerDidCancel(this);
}

void Editor::transcribeAction() {
    const auto delegate = m_delegate.lock();
    if (!delegate)
        return;
    if (isWaiting())
        delegate->transcriptionEditControllerDidRequestCancelTranscription(this);
    else
        delegate->transcriptionEditControllerDidRequestTranscription(this);
}

void Editor::deleteAction() {
    if (m_isDirty || textView()->document()->isEmpty())
        return;
    // Undoing brings it back.
    QTextCursor all(textView()->document());
    all.select(QTextCursor::Document);
    all.removeSelectedText();
    if (hasRoom())
        textView()->setFocus(Qt::OtherFocusReason);
}

void Editor::shareAction() {
    const auto sheet = KTUIAlertControllerManager::alertControllerWithTitle(
        {}, {}, KTUIAlertControllerManager::Style::ActionSheet);
    const auto self = sharedFrom(this);
    sheet->addActionWithTitle(localizedText("Button-SendTxt"), AlertAction::Style::Default,
        [self](const auto &) { self->share(Format::Text); });
    if (transcription().hasTimes())
        sheet->addActionWithTitle(localizedText("Button-SendVTT"), AlertAction::Style::Default,
            [self](const auto &) { self->share(Format::WebVTT); });
    sheet->addCancelActionWithTitle();
    sheet->presentFromViewController(self, m_shareItem);
}

void Editor::share(Format format) {
    const bool hasTimes = format == Format::WebVTT;
    const QString content = hasTimes ? transcription().VTTString() : text();
    const QString name = m_baseFileName + (hasTimes ? ".vtt" : ".txt");
    const auto present = postedWhileAlive(this, [content](Editor &self, const Url &file,
                                                    const std::shared_ptr<void> &kept, const Error &error) {
        if (!self.isViewInWindow())
            return;
        if (error)
            KTUIAlertControllerManager::infoAlertControllerWithTitle(
                localizedText("Alert-Title-TranscriptNotSent"), UserAlert::reasonOf(error))
                ->presentFromViewController(self.sharedFrom(&self));
        else if (QWidget *button = self.m_shareItem->view())
            QObject::connect(KTUISharingMenu::present({QVariant::fromValue(file), content}, {}, button, kept),
                &QMenu::triggered, [](const QAction *action) {
                    KTAKAnalyticsHelper::logEvent(
                        u"Share/Sent transcription to App"_s, u"ActivityType"_s, action->data().toString());
                });
    });
    DispatchQueue::global()->async([present, content, name] {
        const Url file = KT_sharedTemporaryFileURLWithName(name);
        const std::shared_ptr<void> kept(nullptr,
            [file](void *) { DispatchQueue::global()->async([file] { KT_removeTemporaryFileURL(file); }); });
        Error error;
        FileManager::defaultManager().writeFile(content.toUtf8(), file.path(), &error);
        present(file, kept, error);
    });
}
