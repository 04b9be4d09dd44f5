#pragma once

#include "InHouseLibrary/Interface/Controls/KTUIAdvancedSearchBar.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorController.h"
#include "SonveraShared/Model/RecordingList.h"

/// The memo list's search: the bar with its scopes and its filter of tags, and the search itself, which runs
/// beside the main thread. Main thread only.
class SearchWithFilterController : public Object,
                                   public SearchBarDelegate,
                                   public KTUIValueSelectorControllerDelegate {
public:
    enum Scope { All, Titles, Texts };
    /// Memos that were found, in the list's order; nothing when the search has ended.
    using Handler = std::function<void(const std::optional<QVariantList> &)>;

    void init(const RecordingList::Pointer &list, Handler handler);
    ~SearchWithFilterController() override;

    /// Whoever shows it owns it.
    KTUIAdvancedSearchBar *makeSearchBar();
    /// Called when the bar has become higher or lower, or typing there begins or ends.
    void setLayoutHandler(std::function<void()> handler) { m_layoutHandler = std::move(handler); }
    /// Called when the keyboard has to go to the list: to what was found, or because Escape has ended the
    /// search.
    void setLeaveHandler(std::function<void()> handler) { m_leaveHandler = std::move(handler); }
    KTUIAdvancedSearchBar *searchBar() const { return m_bar; }
    bool isActive() const { return m_isActive; }
    void setText(const QString &text);
    /// Anew, because memos have changed. A search that runs goes no further.
    void search();

    void searchBarDidBeginEditing(SearchBar *) override { layOut(); }
    void searchBarDidEndEditing(SearchBar *) override { layOut(); }
    void searchBarTextDidChange(SearchBar *, const QString &) override { search(); }
    void searchBarSelectedScopeDidChange(SearchBar *, int) override { search(); }
    void searchBarSearch(SearchBar *) override { leave(); }
    void searchBarCancel(SearchBar *) override;

    void valueSelectorControllerDidSelectValue(
        KTUIValueSelectorController *selector, const QVariant &value) override;
    void valueSelectorControllerDidCancel(KTUIValueSelectorController *selector) override;

private:
    void chooseTag();
    void leave() const {
        if (m_leaveHandler)
            m_leaveHandler();
    }
    void layOut() const {
        if (m_layoutHandler)
            m_layoutHandler();
    }

    RecordingList::Pointer m_list;
    Handler m_handler;
    std::function<void()> m_layoutHandler, m_leaveHandler;
    QPointer<KTUIAdvancedSearchBar> m_bar;
    KTNSProgress::Pointer m_progress;
    bool m_isActive = false;
};
