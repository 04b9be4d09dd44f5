#include "Sonvera/MemoDetail/TitleAndTagsSheets.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Lists/KTUIMultipleTextSelectorViewController.h"
#include "Sonvera/MemoDetail/DateAndReminderValueSelector.h"
#include "Sonvera/Navigation/Sheet.h"
#include "Sonvera/Sending/FinishedMemo.h"
#include "SonveraShared/Model/TagList.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {

constexpr int SheetWidth = 540, MostHeight = 640, TagsHeight = 480;
constexpr int TitleCount = 20;

class TitleSheet : public KTUIValueSelectorWithTextFieldController {
public:
    void init(const Recording::Pointer &recording) {
        m_recording = recording;
        setTitle(localizedText(u"RecordingIdName"_s));
        setMaxNumberOfValuesInUserDefaults(TitleCount);
        setUserDefaultsKeyForValues(UserDefaults::suggestedTitles.key());
        m_before = recording->title();
        setText(m_before);
    }
    void viewDidAppear(bool animated) override {
        KTUIValueSelectorWithTextFieldController::viewDidAppear(animated);
        // Backwards, so that a long one shows its beginning.
        if (text() == m_before)
            textField()->setSelection(int(m_before.size()), -int(m_before.size()));
    }
    void valueSelectorControllerDidSelectValue(
        KTUIValueSelectorController *, const QVariant &value) override {
        const QString title = value.toString().trimmed();
        // Another program may have given it another one meanwhile.
        if (!title.isEmpty() && title != m_before.trimmed() && title != m_recording->title()) {
            m_recording->setTitle(title);
            m_recording->commit();
        }
        disappear();
    }

private:
    Recording::Pointer m_recording;
    QString m_before;
};

QStringList tagsOf(const Recording &recording) {
    return TagList::tagsFromString(recording.tags()).value_or(QStringList());
}

class TagsSheet : public KTUIMultipleTextSelectorViewController {
public:
    void init(const Recording::Pointer &recording) {
        m_recording = recording;
        m_before = tagsOf(*recording);
        m_known = TagList::sharedList()->tags();
        setTitle(localizedText(u"Tags"_s));
        setValues(QVariant(m_known).toList());
        setItems(m_before);
        itemsTextField()->setPlaceholderText(localizedText(u"Tags-New"_s));
    }
    void valueSelectorControllerDidSelectValue(
        KTUIValueSelectorController *, const QVariant &value) override {
        QStringList tags;
        for (const QString &tag : value.toStringList())
            tags << tag.trimmed();
        tags.removeDuplicates();
        if (tags != m_before) {
            // Another program may have given it others meanwhile, or taken some away.
            const QStringList now = tagsOf(*m_recording);
            tags.removeIf([&](const QString &tag) { return m_before.contains(tag) && !now.contains(tag); });
            for (const QString &tag : now)
                if (!m_before.contains(tag) && !tags.contains(tag))
                    tags << tag;
            m_recording->setTags(TagList::stringFromTags(tags));
            m_recording->commit();
        }
        disappear();
    }
    void saveValuesAndTitlesToUserDefaultsIfNeeded() override {
        if (!isDirty())
            return;
        QStringList tags;
        for (const QVariant &value : values())
            tags << value.toString().trimmed();
        // Memos that came meanwhile may have brought others.
        for (const QString &tag : TagList::sharedList()->tags()) {
            if (!m_known.contains(tag))
                tags << tag;
        }
        tags.removeDuplicates();
        m_known = tags;
        TagList::sharedList()->setTags(tags);
        setValues(QVariant(tags).toList());
    }

private:
    Recording::Pointer m_recording;
    QStringList m_before, m_known;
};

/// As high as its rows, unless it's given a height. Until the sheet has gone, the memo isn't sent by itself.
void show(const std::shared_ptr<ViewController> &presenter,
    const std::shared_ptr<KTUIValueSelectorController> &sheet, const Recording &recording, int height = 0) {
    sheet->setDelegate(sheet);
    auto *rows = sheet->tableView();
    const auto size = [rows, height] {
        const int needed = Theme::NavigationBarHeight + rows->contentHeight();
        return QSize(SheetWidth, height > 0 ? height : std::min(MostHeight, needed));
    };
    const auto around = sheetAround(sheet, size(), &KTUIValueSelectorController::cancel);
    rows->setContentHeightHandler([weak = std::weak_ptr(around), size] {
        if (const auto around = weak.lock())
            around->setPreferredContentSize(size());
    });
    around->presentation()->addEndHandler(
        [weak = std::weak_ptr(sheet), unfinished = nameMemo(recording)](Presentation::End how) {
            const auto sheet = weak.lock();
            if (sheet && how != Presentation::End::Answered)
                sheet->confirmSelectedValue();
        });
    presenter->present(around);
}

} // namespace

void presentTitleSheet(
    const std::shared_ptr<ViewController> &presenter, const Recording::Pointer &recording) {
    show(presenter, make<TitleSheet>(recording), *recording);
}

void presentTagsSheet(const std::shared_ptr<ViewController> &presenter, const Recording::Pointer &recording) {
    // Each tag adds a row, which mustn't move what is typed into.
    show(presenter, make<TagsSheet>(recording), *recording, TagsHeight);
}

void presentReminderSheet(
    const std::shared_ptr<ViewController> &presenter, const Recording::Pointer &recording) {
    show(presenter, make<DateAndReminderValueSelector>(recording), *recording);
}
