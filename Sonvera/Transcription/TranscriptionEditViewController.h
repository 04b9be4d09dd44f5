#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIControllerPresenter.h"
#include "Platform/Interface/ProgressBar.h"
#include "Sonvera/Transcription/TextEditViewController.h"
#include "Sonvera/Transcription/TranscriptionEditController.h"

/// The screen on which a transcript is read, edited, sent, and asked for. What the user decides goes to the
/// delegate; nothing is loaded or saved here.
///
/// Once something was changed, only Done and Cancel end it. When its window is closed meanwhile, that is
/// Done.
class TranscriptionEditViewController : public TextEditViewController,
                                        public TranscriptionEditController,
                                        public KTUICoordinatedController,
                                        public KTNSProgressListeningDelegate {
public:
    void init(const SVTranscription &transcription = {});
    void KT_awakeWithContext(const QVariant &context) override;
    bool KT_expectsNavigationController() const override { return true; }

    SVTranscription intialTranscription() const override { return m_intialTranscription; }
    void setIntialTranscription(const SVTranscription &transcription) override;
    SVTranscription transcription() const override;
    void setTranscription(const SVTranscription &transcription) override;
    KTNSProgress::Pointer transcriptionProgress() const override { return m_transcriptionProgress; }
    void setTranscriptionProgress(const KTNSProgress::Pointer &progress) override;
    void showWordsAt(double seconds) override;
    QString baseFileName() const override { return m_baseFileName; }
    void setBaseFileName(const QString &name) override { m_baseFileName = name; }
    std::shared_ptr<TranscriptionEditControllerDelegate> delegate() const override {
        return m_delegate.lock();
    }
    void setDelegate(const std::shared_ptr<TranscriptionEditControllerDelegate> &delegate) override {
        m_delegate = delegate;
    }

    QString pageViewName() const override { return u"Transcription"_s; }
    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewDidAppear(bool animated) override;
    void textViewDidChange(TextView *) override;

    // Of any thread.
    void progressDidFinish(const KTNSProgress::Pointer &progress) override;
    void progressDidIncreaseBy(const KTNSProgress::Pointer &, float) override;
    void progressDidUpdateMaxProgress(const KTNSProgress::Pointer &, float) override;

protected:
    QWidget *loadView() override;
    void pasteTranscript(qsizetype location, qsizetype length, const QString &transcript) override;

private:
    enum class Format { Text, WebVTT };

    void show(const SVTranscription &transcription);
    void setDirty(bool isDirty);
    /// For changes by the user.
    void beginChanging();
    void didModify();
    /// Whether the text is still being made or loaded.
    bool isWaiting() const { return m_transcriptionProgress && !m_transcriptionProgress->isStopped(); }
    void updateViewForState();
    void updateProgressView();

    void doneAction();
    void cancelAction();
    bool hasChangesOfNew() const;
    void discardChanges();
    void transcribeAction();
    void deleteAction();
    void shareAction();
    void share(Format format);

    std::weak_ptr<TranscriptionEditControllerDelegate> m_delegate;
    SVTranscription m_intialTranscription;
    /// What has come since then without the user's doing.
    SVTranscription m_newTranscription;
    /// What was last put into the text, whose words know its segments.
    SVTranscription m_latestTranscription;
    KTNSProgress::Pointer m_transcriptionProgress;
    QString m_baseFileName;
    bool m_isDirty = false, m_isPresentationSetUp = false, m_hasAppeared = false;
    std::shared_ptr<BarButtonItem> m_deleteItem, m_transcribeItem, m_stopItem, m_shareItem;
    QPointer<ProgressBar> m_progressView;
    QPointer<class KTUILabel> m_waitLabel;
};

/// Makes the editor known by its name.
void registerTranscriptionEditor();
