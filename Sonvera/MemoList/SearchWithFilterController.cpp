/*
 * Turns what is typed into the search bar into a list of found memos. The bar's delegate calls and
 * the tag selector lead to search(), which cancels the former search, reads text and scope from
 * the bar and hands a copy of the list's elements to a serial queue. There find() picks the memos,
 * and the result is posted back to the main thread, where it reaches the handler if no other
 * search has begun. init() and makeSearchBar() have to come before the first search, as list,
 * handler and bar are used unchecked.
 */
#include "Sonvera/MemoList/SearchWithFilterController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/ObservationAdaptor.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Model/TagList.h"
#include "SonveraShared/Model/TextSearch.h"

namespace {

/// Searches aren't among the running operations that the user looks at.
constexpr quint64 SearchTag = 0x53656172;

// Being serial, it runs one search after the other; a canceled one soon makes room for the next.
const std::shared_ptr<DispatchQueue> &searchQueue() {
    static const auto queue = DispatchQueue::serial(u"Memo search"_s);
    return queue;
}

// Runs on the queue. A memo is found when it has the wanted tags and each word occurs in its
// title, its tags or its texts, not necessarily all in the same place.
QVariantList find(const QVariantList &elements, const std::shared_ptr<RecordingListWithDBStorage> &list,
    const TagList::Search &search, int scope, const KTNSProgress::Pointer &progress) {
    using Scope = SearchWithFilterController;
    struct Word {
        QString text;
        /// Memos that have it in their transcripts or bookmarks.
        QSet<QString> uids;
    };
    QList<Word> words;
    // The texts are asked once for each word here, not once for each memo below. In the scope of
    // titles, or with a list that has no database, the sets stay empty and the texts match
    // nothing.
    for (const QString &word : wordsToFind(search.text))
        words.append({searchable(word),
            scope != Scope::Titles && list
                ? list->recordingUIDsContainingText(word, KTNSProgress::progressWithParent(progress))
                : QSet<QString>()});
    QVariantList found;
    for (const QVariant &element : elements) {
        // What is returned here reaches nobody, since search() has by then let go of this
        // progress.
        if (progress->isCanceled())
            return {};
        const auto recording = objectOf<Recording>(element);
        // The tags count in every scope.
        if (!search.tags.isEmpty() && !TagList::stringContainsTags(recording->tags(), search.tags))
            continue;
        // What the scope leaves out stays empty, so no word is found in it.
        const QString title = scope != Scope::Texts ? searchable(recording->title()) : QString();
        const QString tags = scope == Scope::All
                                 ? searchable(TagList::descriptionForStringWithTags(recording->tags()))
                                 : QString();
        const QString uid = recording->uid();
        // Without words this is true, so a search for tags alone finds the memos that have them.
        if (std::ranges::all_of(words, [&](const Word &word) {
                return title.contains(word.text) || tags.contains(word.text) || word.uids.contains(uid);
            }))
            found << element;
    }
    return found;
}

} // namespace

void SearchWithFilterController::init(const RecordingList::Pointer &list, Handler handler) {
    m_list = list;
    m_handler = std::move(handler);
}

SearchWithFilterController::~SearchWithFilterController() {
    // The queue's work holds its own copies and doesn't need this object, but nobody waits for its
    // result any more.
    if (m_progress)
        m_progress->cancel();
}

KTUIAdvancedSearchBar *SearchWithFilterController::makeSearchBar() {
    m_bar = new KTUIAdvancedSearchBar;
    m_bar->setPlaceholder(localizedText(u"Search"_s));
    m_bar->setScopeTitles({localizedText(u"SearchScope-All"_s), localizedText(u"SearchScope-Titles"_s),
        localizedText(u"SearchScope-Texts"_s)});
    auto *filter = Button::withIcon(u"funnel"_s, localizedText(u"FilterByTag"_s));
    filter->setIconSize(16);
    // The ring of the focus has to fit into the field.
    filter->setDrawnHeight(28);
    filter->addHandler(Control::PrimaryAction, [this] { chooseTag(); });
    // The observation is bound to the button, which the lambda uses, and not to this object.
    observeFor(filter, TagList::sharedList(), TagList::countKey,
        [filter](const Change &) { filter->setEnabled(TagList::sharedList()->count() > 0); });
    m_bar->setRightButton(filter);
    m_bar->setShowsRightButton(true);
    m_bar->setDelegate(sharedFrom(this));
    return m_bar;
}

void SearchWithFilterController::setText(const QString &text) {
    m_bar->setText(text);
    search();
}

void SearchWithFilterController::search() {
    if (m_progress)
        m_progress->cancel();
    // A result that is already posted can't be canceled. It is recognized by its progress, which
    // is no longer this one.
    m_progress = nullptr;
    const TagList::Search search = TagList::scannString(m_bar->text());
    const bool isActive = !m_bar->text().trimmed().isEmpty();
    // Runs when a search begins or ends, not at each letter. m_isActive already has its new value,
    // so a search() called from in here finds no change. At the end the handler gets no list at
    // all, whereas a search that finds nothing gives an empty one.
    if (std::exchange(m_isActive, isActive) != isActive) {
        m_bar->setShowsScopes(isActive);
        // The next search is another one, and a former scope would hide memos from it.
        if (!isActive)
            m_bar->setSelectedScope(All);
        layOut();
        if (!isActive)
            m_handler({});
    }
    if (!isActive)
        return;
    m_progress = KTNSProgress::progress();
    m_progress->setTag(SearchTag);
    const auto show = postedWhileAlive(
        this, [progress = m_progress](SearchWithFilterController &self, const QVariantList &found) {
            if (self.m_progress != progress)
                return;
            // Let go before the handler runs, which may itself start a search.
            self.m_progress = nullptr;
            self.m_handler(found);
        });
    // List, text and scope are read here on the main thread; the queue never touches the bar.
    searchQueue()->async([show, elements = m_list->array(),
                             list = std::dynamic_pointer_cast<RecordingListWithDBStorage>(m_list), search,
                             scope = m_bar->selectedScope(), progress = m_progress] {
        // With fast typing several searches may wait in the queue; those canceled meanwhile end
        // here without looking at a memo.
        if (!progress->isCanceled())
            show(find(elements, list, search, scope, progress));
    });
}

void SearchWithFilterController::searchBarCancel(SearchBar *) {
    // First the search, so that with an empty bar the list is whole again before it gets the
    // keyboard.
    search();
    leave();
}

// The filter

void SearchWithFilterController::chooseTag() {
    auto *screens = RootScreens::shared();
    if (!screens)
        return;
    const auto selector = make<KTUIValueSelectorController>();
    selector->setTitle(localizedText(u"FilterByTag"_s));
    QStringList tags = TagList::sharedList()->tags();
    std::ranges::sort(tags,
        [](const QString &one, const QString &other) { return QString::localeAwareCompare(one, other) < 0; });
    selector->setValues(QVariant(tags).toList());
    constexpr int Width = 340, MostHeight = 460;
    // As high as its rows need, up to 460.
    selector->setPreferredContentSize(
        {Width, std::min(MostHeight, Theme::NavigationBarHeight + selector->tableView()->contentHeight())});
    selector->setShowsCancelButton(true);
    selector->setDelegate(sharedFrom(this));
    screens->presentViewController(selector, true, {.view = m_bar->rightButton()});
}

void SearchWithFilterController::valueSelectorControllerDidSelectValue(
    KTUIValueSelectorController *selector, const QVariant &value) {
    selector->disappear();
    const QString tag = TagList::searchStringForTag(value.toString());
    const QString text = m_bar->text().trimmed();
    // The tag goes behind what is typed, and the space after it lets the next word be typed at
    // once: "car" becomes "car", the tag and a space.
    setText(text.isEmpty() ? tag + u' ' : text + u' ' + tag + u' ');
    m_bar->searchTextField()->setFocus(Qt::OtherFocusReason);
}

void SearchWithFilterController::valueSelectorControllerDidCancel(KTUIValueSelectorController *selector) {
    // Text and search stay as they were.
    selector->disappear();
}
