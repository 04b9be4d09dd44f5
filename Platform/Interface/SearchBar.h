#pragma once

#include "Platform/Interface/TextField.h"

class SearchBar;
class SegmentedControl;

/// Who searches. What it doesn't override does nothing.
class SearchBarDelegate {
public:
    virtual ~SearchBarDelegate() = default;
    virtual void searchBarDidBeginEditing(SearchBar *) {}
    virtual void searchBarDidEndEditing(SearchBar *) {}
    virtual void searchBarTextDidChange(SearchBar *, const QString & /*text*/) {}
    virtual void searchBarSelectedScopeDidChange(SearchBar *, int /*index*/) {}
    /// Return or Down was pressed: the user goes on to what was found.
    virtual void searchBarSearch(SearchBar *) {}
    /// Escape was pressed; the text has been cleared.
    virtual void searchBarCancel(SearchBar *) {}
};

/// A field to search with, and below it, while they are shown, the scopes to search in.
class SearchBar : public QWidget {
public:
    explicit SearchBar(QWidget *parent = nullptr);
    ~SearchBar() override;
    void setDelegate(std::weak_ptr<SearchBarDelegate> delegate) { m_delegate = std::move(delegate); }

    TextField *searchTextField() const { return m_field; }
    QString text() const { return m_field->text(); }
    /// By code: the delegate isn't told.
    void setText(const QString &text) { m_field->setText(text); }
    void setPlaceholder(const QString &placeholder);

    void setScopeTitles(const QStringList &titles);
    int selectedScope() const;
    void setSelectedScope(int index);
    bool showsScopes() const { return m_showsScopes; }
    virtual void setShowsScopes(bool shows);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return {120, sizeHint().height()}; }

protected:
    void resizeEvent(QResizeEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    bool hasScopes() const;
    void layOut();
    class FieldDelegate;
    std::weak_ptr<SearchBarDelegate> m_delegate;
    std::shared_ptr<FieldDelegate> m_fieldDelegate;
    TextField *m_field;
    SegmentedControl *m_scopes;
    bool m_showsScopes = false;
};
