/*
 * Keeps a list of values in a line edit. m_items is what counts; while the field is edited,
 * m_views holds a label for each item at the same index, and the line edit's own text is what is
 * typed. Else there are no labels and the text is the joined list. The Forwarder is the base
 * class's delegate: it turns the start and end of editing, commas and Return into changes of the
 * items, and passes questions on to the owner. Changes lead to layOutItems(), which places labels
 * and typed text and reports the height needed.
 */
#include "InHouseLibrary/Interface/Controls/KTUIItemsTextField.h"

#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Kernel/Format.h"

#include <QKeyEvent>
#include <QPointer>
#include <QStyle>

namespace {
constexpr int Gap = 7, Margin = 9;
// Room that typed text needs at least.
constexpr int LeastTextWidth = 50;
// What a line edit leaves free beside its text.
constexpr int TextMargin = 2;

// Gaps stand between lines, so there is one less of them: two lines take twice the usual height
// and 7 + 18 + 1 = 26 more.
int heightWithLines(int lines) {
    return lines * KTUIItemView::usualHeight() + (lines - 1) * Gap + 2 * Margin + 1;
}
} // namespace

/// Stands between the text field and its owner.
class KTUIItemsTextField::Forwarder : public TextFieldDelegate {
public:
    explicit Forwarder(KTUIItemsTextField *field)
        : m_field(field) {}
    bool textFieldShouldBeginEditing(TextField *field) override {
        const auto owner = m_field->delegate();
        return !owner || owner->textFieldShouldBeginEditing(field);
    }
    void textFieldDidBeginEditing(TextField *) override { m_field->didBeginEditing(); }
    void textFieldDidEndEditing(TextField *) override { m_field->didEndEditing(); }
    bool textFieldShouldChangeCharacters(
        TextField *field, qsizetype location, qsizetype length, const QString &replacement) override {
        if (!replacement.isEmpty())
            m_field->removeSelectedItem();
        const auto owner = m_field->delegate();
        return !owner || owner->textFieldShouldChangeCharacters(field, location, length, replacement);
    }
    void textFieldDidChange(TextField *field) override {
        // Adding items calls the owner, who may delete the field.
        const QPointer kept(field);
        m_field->addItemsBeforeCommas();
        if (!kept)
            return;
        if (const auto owner = m_field->delegate())
            owner->textFieldDidChange(field);
    }
    bool textFieldShouldClear(TextField *field) override {
        const auto owner = m_field->delegate();
        return !owner || owner->textFieldShouldClear(field);
    }
    bool textFieldShouldReturn(TextField *field) override {
        const auto owner = m_field->delegate();
        m_returns = !owner || owner->textFieldShouldReturn(field);
        return m_returns;
    }
    /// Whether Return was pressed, and allowed, since the last call.
    bool takeReturn() { return std::exchange(m_returns, false); }

private:
    KTUIItemsTextField *m_field;
    bool m_returns = false;
};

KTUIItemsTextField::KTUIItemsTextField(QWidget *parent)
    : TextField(parent)
    , m_forwarder(std::make_shared<Forwarder>(this)) {
    TextField::setDelegate(m_forwarder);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    layOutItems();
}

KTUIItemsTextField::~KTUIItemsTextField() {
    // What the base class reports while it is destroyed must not reach members that are gone by
    // then.
    TextField::setDelegate({});
}

void KTUIItemsTextField::setDelegate(std::weak_ptr<KTUIItemsTextFieldDelegate> delegate) {
    m_owner = std::move(delegate);
}

QString KTUIItemsTextField::textFor(const QVariant &item) const {
    const auto owner = delegate();
    return owner ? owner->itemsTextFieldStringForItem(const_cast<KTUIItemsTextField *>(this), item)
                 : item.toString();
}

// A null text leaves its item out, an empty one doesn't: "Ann", null, "" and "Bob" give "Ann, ,
// Bob".
QString KTUIItemsTextField::textForAllItems() const {
    QStringList texts;
    for (const QVariant &item : m_items) {
        if (const QString text = textFor(item); !text.isNull())
            texts.append(text);
    }
    return texts.join(u", "_s);
}

// Doesn't send itemsTextFieldDidChangeItems(), unlike addItem() and removeItem(). What is typed
// stays while the field is edited.
void KTUIItemsTextField::setItems(const QVariantList &items) {
    removeAllViews();
    m_items = items;
    if (!isEditing()) {
        setText(textForAllItems());
        return;
    }
    for (qsizetype index = 0; index < m_items.size(); ++index)
        addView(index);
    layOutItems();
}

void KTUIItemsTextField::addItem(const QVariant &item) {
    m_items.append(item);
    if (isEditing())
        addView(m_items.size() - 1);
    Accessibility::announce(format(interfaceText("ItemAdded"), textFor(item)));
    didChangeItems();
}

void KTUIItemsTextField::removeItem(const QVariant &item) {
    removeItemAt(m_items.indexOf(item));
}

// While the field is edited its text is what is typed, so the list must not overwrite it. The
// owner hears last, when items, labels and layout agree.
void KTUIItemsTextField::didChangeItems() {
    if (!isEditing())
        setText(textForAllItems());
    layOutItems();
    if (const auto owner = delegate())
        owner->itemsTextFieldDidChangeItems(this);
}

bool KTUIItemsTextField::hasText() const {
    return !text().trimmed().isEmpty();
}

void KTUIItemsTextField::addItemUsingCurrentText() {
    if (!hasText())
        return;
    const QString typed = text().trimmed();
    const auto owner = delegate();
    const QPointer self(this);
    bool clears = true;
    const bool adds = !owner || owner->itemsTextFieldShouldAddItem(this, typed, &clears);
    if (!self)
        return;
    if (adds)
        addItem(typed);
    if (clears)
        setText({});
    if (owner)
        owner->itemsTextFieldDidAddItem(this, typed);
}

// Works on the text before the last comma: "Ann, Ben,C" adds "Ann" and "Ben" and leaves "C".
// Without a comma the single part is the rest, and nothing is done. Each part is set as the text
// first because addItemUsingCurrentText() reads it there; an empty part, as in "a,,b", is passed
// over by it.
void KTUIItemsTextField::addItemsBeforeCommas() {
    QStringList parts = text().split(QLatin1Char(','));
    const QString rest = parts.takeLast();
    if (parts.isEmpty())
        return;
    const QPointer self(this);
    for (const QString &part : parts) {
        setText(part);
        addItemUsingCurrentText();
        if (!self)
            return;
    }
    setText(rest);
}

KTUIItemView *KTUIItemsTextField::viewForItem(const QVariant &item) const {
    return m_views.value(m_items.indexOf(item));
}

void KTUIItemsTextField::addView(qsizetype index) {
    auto *view = new KTUIItemView(textFor(m_items[index]), this);
    // Holds on to the view and not to its index, which shifts when an item before it goes.
    view->addHandler(Control::PrimaryAction, [this, view] { setSelectedItemView(view); });
    view->show();
    m_views.insert(index, view);
}

void KTUIItemsTextField::removeView(qsizetype index) {
    KTUIItemView *view = m_views.value(index);
    if (!view)
        return;
    if (view == m_selectedView)
        m_selectedView = nullptr;
    m_views.remove(index);
    // Deletion waits for the event loop; until then the label must not be seen.
    view->hide();
    // The view may be what was pressed.
    view->deleteLater();
}

void KTUIItemsTextField::removeAllViews() {
    while (!m_views.isEmpty())
        removeView(m_views.size() - 1);
    layOutItems();
}

void KTUIItemsTextField::setSelectedItemView(KTUIItemView *view) {
    if (view == m_selectedView)
        return;
    // Turning the typed text into an item calls the owner, who may remove this very view. Then it
    // is either deleted or no longer in m_views, and nothing is selected.
    const QPointer kept(view);
    if (view)
        addItemUsingCurrentText();
    if (m_selectedView)
        m_selectedView->setSelected(false);
    m_selectedView = m_views.contains(kept.data()) ? kept.data() : nullptr;
    if (m_selectedView)
        m_selectedView->setSelected(true);
    layoutViews();
}

void KTUIItemsTextField::removeSelectedItem() {
    removeItemAt(m_selectedView ? m_views.indexOf(m_selectedView) : -1);
}

void KTUIItemsTextField::removeItemAt(qsizetype index) {
    if (index < 0)
        return;
    // Announced before the removal, while the item's text can still be asked for.
    Accessibility::announce(format(interfaceText("ItemRemoved"), textFor(m_items[index])));
    m_items.remove(index);
    removeView(index);
    didChangeItems();
}

void KTUIItemsTextField::didBeginEditing() {
    setText({});
    for (qsizetype index = m_views.size(); index < m_items.size(); ++index)
        addView(index);
    layOutItems();
    if (const auto owner = delegate())
        owner->textFieldDidBeginEditing(this);
}

// The owner hears first, with the typed text still in the field. What is left of it then becomes
// an item, and at last the joined list replaces the labels, shown from its beginning.
void KTUIItemsTextField::didEndEditing() {
    const QPointer self(this);
    if (const auto owner = delegate())
        owner->textFieldDidEndEditing(this);
    if (self)
        addItemUsingCurrentText();
    if (!self)
        return;
    removeAllViews();
    setText(textForAllItems());
    setCursorPosition(0);
}

// On an empty text, Backspace first selects the last item and then removes it; Delete removes a
// selected item but selects none. If Return has ended the editing, the joined list stands in the
// field and must not become an item itself, hence isEditing(). It is asked after takeReturn(), so
// that the flag is reset either way.
void KTUIItemsTextField::keyPressEvent(QKeyEvent *event) {
    const bool deletes = event->key() == Qt::Key_Backspace || event->key() == Qt::Key_Delete;
    if (!deletes || !text().isEmpty() || isReadOnly() || m_views.isEmpty()) {
        const QPointer self(this);
        TextField::keyPressEvent(event);
        // Whoever hears of the key still finds the text. The next key may follow at once.
        if (self && m_forwarder->takeReturn() && isEditing())
            addItemUsingCurrentText();
        return;
    }
    if (m_selectedView)
        removeSelectedItem();
    else if (event->key() == Qt::Key_Backspace) {
        setSelectedItemView(m_views.last());
        Accessibility::announce(m_views.last()->originalText());
    }
}

void KTUIItemsTextField::mousePressEvent(QMouseEvent *event) {
    setSelectedItemView(nullptr);
    TextField::mousePressEvent(event);
}

void KTUIItemsTextField::resizeEvent(QResizeEvent *event) {
    layOutItems();
    TextField::resizeEvent(event);
}

bool KTUIItemsTextField::event(QEvent *event) {
    if (event->type() == QEvent::LayoutDirectionChange)
        layOutItems();
    return TextField::event(event);
}

// Reckons as if reading went from left to right; visualRect() mirrors the base's rectangle on the
// way in and the results on the way out. Take left 10, right 208 and labels 90, 90 and 60 wide:
// two start at 10 and 107, then 204 + 60 exceeds 208, so the third starts a second line. Text
// follows at 77, with 131 left. Without the third label it would have 4, less than 50, and get a
// line of its own.
void KTUIItemsTextField::layOutItems() {
    const QRect line = QStyle::visualRect(layoutDirection(), rect(), TextField::textRect());
    const int left = line.left() + TextMargin, right = line.right() + 1;
    QPoint place(left, Margin);
    int lines = 1;
    const auto startLine = [&] {
        place = QPoint(left, place.y() + KTUIItemView::usualHeight() + Gap);
        ++lines;
    };
    // Without a width nothing has a place yet.
    for (KTUIItemView *view : right - left > LeastTextWidth ? m_views : QList<KTUIItemView *>()) {
        const int itemWidth = std::min(view->sizeHint().width(), right - left);
        if (place.x() > left && place.x() + itemWidth > right)
            startLine();
        view->setGeometry(QStyle::visualRect(
            layoutDirection(), rect(), QRect(place, QSize(itemWidth, KTUIItemView::usualHeight()))));
        place.rx() += itemWidth + Gap;
    }
    if (place.x() > left && right - place.x() < LeastTextWidth)
        startLine();
    // The line edit adds this margin itself, so the text begins in line with the labels.
    m_textOrigin = place - QPoint(TextMargin, 0);
    setAccessibleDescription(m_views.isEmpty() ? QString() : textForAllItems());
    if (std::exchange(m_lineCount, lines) != lines)
        updateGeometry();
    layoutViews();
    if (const auto owner = delegate(); owner && height() > 0 && height() != heightWithLines(lines))
        owner->itemsTextFieldShouldChangeHeight(this, heightWithLines(lines));
}

QRect KTUIItemsTextField::textRect() const {
    // A selected item takes the place of the caret.
    if (m_selectedView)
        return {width() + 100, 0, 1, height()};
    const QRect line = TextField::textRect();
    if (m_views.isEmpty())
        return line;
    // m_textOrigin is reckoned from the reading side, so the end of the base's rectangle is turned
    // that way too, before the result is mirrored back.
    const int right = QStyle::visualRect(layoutDirection(), rect(), line).right() + 1;
    return QStyle::visualRect(layoutDirection(), rect(),
        QRect(m_textOrigin.x(), m_textOrigin.y(), right - m_textOrigin.x(), KTUIItemView::usualHeight()));
}

QSize KTUIItemsTextField::sizeHint() const {
    return {TextField::sizeHint().width(), heightWithLines(m_lineCount)};
}

QSize KTUIItemsTextField::minimumSizeHint() const {
    return {2 * LeastTextWidth, heightWithLines(m_lineCount)};
}
