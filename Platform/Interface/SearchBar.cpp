#include "Platform/Interface/SearchBar.h"

#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/SegmentedControl.h"
#include "Platform/Interface/Theme.h"

#include <QKeyEvent>
#include <QPointer>

namespace {
constexpr int ScopeGap = 8, IconSize = 16;

/// On a phone a finger has more room than is drawn.
int fieldHeight() {
    return deviceIdiom() == DeviceIdiom::Phone ? Theme::TouchSize : Theme::SearchFieldHeight;
}

class Magnifier : public QWidget {
public:
    Magnifier() { setAttribute(Qt::WA_TransparentForMouseEvents); }
    QSize sizeHint() const override { return {33, Theme::SearchFieldHeight}; }

protected:
    void paintEvent(QPaintEvent *) override {
        QPainter painter(this);
        const int x = layoutDirection() == Qt::RightToLeft ? width() - 10 - IconSize : 10;
        Icon::draw(painter, "search", QRectF(x, (height() - IconSize) / 2, IconSize, IconSize),
            Theme::color(Theme::Color::SecondaryLabel));
    }
};
} // namespace

class SearchBar::FieldDelegate : public TextFieldDelegate {
public:
    explicit FieldDelegate(SearchBar *bar)
        : m_bar(bar) {}
    void textFieldDidBeginEditing(TextField *) override {
        if (const auto delegate = m_bar->m_delegate.lock())
            delegate->searchBarDidBeginEditing(m_bar);
    }
    void textFieldDidEndEditing(TextField *) override {
        if (const auto delegate = m_bar->m_delegate.lock())
            delegate->searchBarDidEndEditing(m_bar);
    }
    void textFieldDidChange(TextField *field) override {
        if (const auto delegate = m_bar->m_delegate.lock())
            delegate->searchBarTextDidChange(m_bar, field->text());
    }
    bool textFieldShouldReturn(TextField *) override {
        if (const auto delegate = m_bar->m_delegate.lock())
            delegate->searchBarSearch(m_bar);
        return true;
    }

private:
    SearchBar *m_bar;
};

SearchBar::SearchBar(QWidget *parent)
    : QWidget(parent)
    , m_fieldDelegate(std::make_shared<FieldDelegate>(this))
    , m_field(new TextField(this))
    , m_scopes(new SegmentedControl({}, this)) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    m_field->setGround(true);
    m_field->setFont(Theme::font(15));
    m_field->setLeftView(new Magnifier);
    m_field->setClearButtonMode(TextField::ViewMode::Always);
    m_field->setDelegate(m_fieldDelegate);
    m_scopes->hide();
    m_scopes->addHandler(Control::ValueChanged, [this] {
        if (const auto delegate = m_delegate.lock())
            delegate->searchBarSelectedScopeDidChange(this, m_scopes->selectedIndex());
    });
}

SearchBar::~SearchBar() {
    // Losing the focus on the way tells nobody.
    m_field->setDelegate({});
}

void SearchBar::setPlaceholder(const QString &placeholder) {
    m_field->setPlaceholderText(placeholder);
    m_field->setAccessibleName(placeholder);
    m_scopes->setAccessibleName(placeholder);
}

void SearchBar::setScopeTitles(const QStringList &titles) {
    m_scopes->setTitles(titles);
    setShowsScopes(m_showsScopes);
}

int SearchBar::selectedScope() const {
    return m_scopes->selectedIndex();
}

void SearchBar::setSelectedScope(int index) {
    m_scopes->setSelectedIndex(index);
}

void SearchBar::setShowsScopes(bool shows) {
    m_showsScopes = shows;
    updateGeometry();
    layOut();
}

bool SearchBar::hasScopes() const {
    return m_showsScopes && m_scopes->count() > 0 && window()->height() >= Theme::TypingHeight;
}

QSize SearchBar::sizeHint() const {
    return {300, fieldHeight() + (hasScopes() ? ScopeGap + Theme::SearchFieldHeight : 0)};
}

void SearchBar::layOut() {
    m_scopes->setVisible(hasScopes());
    m_field->setGeometry(0, 0, width(), fieldHeight());
    // The scopes are drawn smaller than they are.
    const int height = m_scopes->sizeHint().height();
    m_scopes->setGeometry(
        -4, fieldHeight() + ScopeGap + (Theme::SearchFieldHeight - height) / 2, width() + 8, height);
}

void SearchBar::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    layOut();
}

void SearchBar::keyPressEvent(QKeyEvent *event) {
    if (const auto delegate = event->key() == Qt::Key_Down ? m_delegate.lock() : nullptr)
        return delegate->searchBarSearch(this);
    if (event->key() != Qt::Key_Escape || (!m_field->isEditing() && text().isEmpty()))
        return QWidget::keyPressEvent(event);
    const QPointer self(this);
    m_field->clear();
    if (self)
        m_field->endEditing();
    if (const auto delegate = self ? m_delegate.lock() : nullptr)
        delegate->searchBarCancel(this);
}
