/*
 * Shows a storage account as a form, checks it against its server and hands the edited account to
 * a completion. setAccount copies the account into m_account, updateUIWithModel fills the fields
 * from it, and updateModelWithUI reads them back whenever account() is called. Which rows exist
 * follows from the type through detailCells, and the table methods count by that list, with the
 * rows of m_options after it. Done leads through beginCheck to checkDidEnd, which finishes, asks a
 * question or explains the failure. m_isFilling keeps the program's own writes to text fields from
 * counting as edits, and m_skipsCheck lets the next Done pass without a check.
 */
#include "InHouseLibrary/Accounts/KTUIAccountEditorViewController.h"

#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/AccountQuestion.h"
#include "InHouseLibrary/Accounts/KTACAccountLinker.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Accounts/SegmentsCell.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Interface/ActivityIndicator.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Interface/Switch.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"

#include <QEvent>
#include <QKeyEvent>
#include <QPainter>

using Editor = KTUIAccountEditorViewController;

namespace {
constexpr int LeastNameWidth = 90, NoteHeight = 16, LeastSegmentWidth = 80;
enum Section { TitleSection, TypeSection, DetailSection };

// Made at first use and shared by the editors. As it is concurrent, a check that was given up but
// still runs doesn't hold up the next one.
const std::shared_ptr<DispatchQueue> &validationQueue() {
    static const auto queue = DispatchQueue::concurrent(u"com.vexmora.KTUIAccountEditorViewController"_s);
    return queue;
}

QString shortNameOf(const KTACAccountType::Pointer &type) {
    return !type                                                        ? QString()
           : type->identifier() == KTACAccountTypeIdentifierGoogleDrive ? u"Google"_s
                                                                        : type->name();
}

/// Whether the title is one that a type gave.
bool isNameOfType(const QString &title) {
    const auto types = KTACAccountType::allAccountTypes();
    return std::any_of(types.begin(), types.end(),
        [&title](const auto &type) { return title == type->identifier() || title == type->name(); });
}

/// Tells of the sizes and the Escape keys that reach a widget.
class Watcher : public QObject {
public:
    Watcher(QObject *parent, std::function<void()> resized, std::function<void()> escaped)
        : QObject(parent)
        , m_resized(std::move(resized))
        , m_escaped(std::move(escaped)) {}
    // A resize is passed on to the widget, while Escape ends here. The widget has its new size by
    // the time the event arrives, so the handler can measure it.
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::Resize)
            m_resized();
        if (event->type() != QEvent::KeyPress || static_cast<QKeyEvent *>(event)->key() != Qt::Key_Escape)
            return false;
        m_escaped();
        return true;
    }

private:
    const std::function<void()> m_resized, m_escaped;
};
} // namespace

/// A text field that can say below its value what is wrong with it.
class Editor::FieldCell : public KTUIDetailTableViewCell {
public:
    explicit FieldCell(QWidget *parent)
        : KTUIDetailTableViewCell(Type::Text, parent) {}
    const QString &note() const { return m_note; }
    // Lays out the cell at once, but the row keeps its height until the table asks again; whoever
    // changes the note has to reload the table.
    void setNote(const QString &note) {
        m_note = note;
        rightTF()->setAccessibleDescription(note);
        layoutContent(contentRect());
        update();
    }
    // The note wraps within the card, so its width is the row's less both card margins.
    int heightForWidth(int width) const override {
        return KTUIDetailTableViewCell::heightForWidth(width) + noteHeight(width - 2 * Theme::CardMargin);
    }
    /// In a row whose content is so wide.
    int noteHeight(int width) const {
        if (m_note.isEmpty())
            return 0;
        const QFontMetrics metrics(Theme::font(Theme::TextStyle::Footnote));
        const QRect room(0, 0, width, QWIDGETSIZE_MAX);
        const int height = metrics.boundingRect(room, Qt::TextWordWrap, m_note).height();
        return std::max(NoteHeight, height);
    }

protected:
    // Takes the note's height off the bottom, so that name and field are laid out above it.
    void layoutContent(const QRect &content) override {
        KTUIDetailTableViewCell::layoutContent(content.adjusted(0, 0, 0, -noteHeight(content.width())));
    }
    void paintContent(QPainter &painter, const QRect &content) override {
        KTUIDetailTableViewCell::paintContent(painter, content);
        if (m_note.isEmpty())
            return;
        painter.setFont(Theme::font(Theme::TextStyle::Footnote));
        painter.setPen(Theme::color(Theme::Color::RedText));
        // Below the value; where that is too narrow, below the name, too.
        const QRect field = rightTF()->geometry().adjusted(2, 0, 0, 0);
        const bool fits = painter.fontMetrics().horizontalAdvance(m_note) <= field.width();
        const int height = noteHeight(content.width());
        QRect place = fits ? field : content;
        // setTop moves the top edge alone, so the height has to be set after it. With a content
        // bottom of 59 and a note of 16, the note begins at 59 - 16 - 6 = 37 and ends at 52.
        place.setTop(content.bottom() - height - 6);
        place.setHeight(height);
        painter.drawText(place, Qt::AlignVCenter | Qt::TextWordWrap, m_note);
    }

private:
    QString m_note;
};

/// Lies over the screen while the account is being checked.
class Editor::BusyView : public QWidget {
public:
    explicit BusyView(QWidget *parent)
        : QWidget(parent)
        , m_ring(new ActivityIndicator(this)) {
        m_ring->setColor(Theme::Color::Label);
        m_ring->setAccessibleName(localizedText(u"Account-Checking"_s));
        m_ring->startAnimating();
    }

protected:
    void resizeEvent(QResizeEvent *) override {
        constexpr int RingSize = 40;
        m_ring->setGeometry((width() - RingSize) / 2, (height() - RingSize) / 2, RingSize, RingSize);
    }
    void paintEvent(QPaintEvent *) override {
        // The rows turn grey behind it.
        QColor veil = Theme::color(Theme::Color::SecondaryBackground);
        veil.setAlphaF(0.6F);
        QPainter(this).fillRect(rect(), veil);
    }

private:
    ActivityIndicator *m_ring;
};

// The screen

void Editor::init() {
    setTitle(localizedText(u"Server"_s));
    m_doneItem = make<BarButtonItem>(
        localizedText(u"DoneButtonTitle"_s), [this] { doneEditing(); }, BarButtonItem::Style::Done);
    setLeftBarButtonItems(BarButtonItems{make<BarButtonItem>(
                              localizedText(u"CancelButtonTitle"_s), [this] { cancelEditing(); })},
        0);
    setRightBarButtonItems(BarButtonItems{m_doneItem}, 0);
    m_typeIdentifiers = KTACAccountType::allAccessGrantedAccountTypeIdentifiers();
    m_options = make<KTUIDescriptionBasedTableViewManager>();
    m_options->setDelegate(sharedFrom(this));
    // The fields hold what is being edited.
    view();
    // Begins with an empty account of the first granted type, so that m_account is there for the
    // methods that use it without a test. The view has to be loaded by now, as this writes to its
    // fields.
    setAccount(nullptr);
}

// The watcher belongs to the table and goes with it. Escape does the same as the Cancel button.
QWidget *Editor::loadView() {
    QWidget *table = KTUITableViewOrientable::loadView();
    table->installEventFilter(new Watcher(
        table, [this] { resized(); }, [this] { cancelEditing(); }));
    return table;
}

Editor::FieldCell *Editor::makeField(
    const QString &name, const QString &placeholder, Qt::InputMethodHints hints) {
    auto *cell = new FieldCell(tableView()->viewport());
    cell->setName(name);
    // Measured over the names of the five kinds of field, not over this one alone, so that the
    // values line up below each other.
    cell->setNameSize(KTUIDetailTableViewCell::nameSizeFor(
        {localizedText(u"ConnectionName"_s), localizedText(u"ServerName"_s), localizedText(u"DirName"_s),
            localizedText(u"Login"_s), localizedText(u"Password"_s)},
        LeastNameWidth));
    TextField *field = cell->rightTF();
    field->setPlaceholderText(placeholder);
    field->setInputMethodHints(hints);
    // textChanged comes for text set by the program, too. Without the flag, filling the form would
    // count as an edit and undo m_skipsCheck.
    QObject::connect(field, &QLineEdit::textChanged, cell, [this] {
        if (!m_isFilling)
            fieldsDidChange();
    });
    QObject::connect(field, &QLineEdit::returnPressed, cell, [this, cell] { goOnFrom(cell); });
    return cell;
}

void Editor::viewDidLoad() {
    KTUITableViewOrientable::viewDidLoad();
    QWidget *rows = tableView()->viewport();
    // viewWillAppear puts the table in its editing state, in which the type and link rows must
    // still take a press.
    tableView()->setAllowsSelectionDuringEditing(true);
    const Qt::InputMethodHints exact = Qt::ImhNoPredictiveText | Qt::ImhNoAutoUppercase;
    const QString login = localizedText(u"Login"_s), password = localizedText(u"Password"_s);
    m_title = makeField(localizedText(u"ConnectionName"_s), format("%@ 1", localizedText(u"Server"_s)));
    m_server =
        makeField(localizedText(u"ServerName"_s), u"cloud.example.org"_s, exact | Qt::ImhUrlCharactersOnly);
    // The name is left out here because it depends on the type; typeDidChange sets it.
    m_folder = makeField({}, u"/"_s, exact);
    m_user = makeField(login, login, exact);
    m_password = makeField(password, password, exact | Qt::ImhSensitiveData | Qt::ImhHiddenText);
    m_password->rightTF()->setEchoMode(QLineEdit::Password);

    m_certificate = new KTUIDetailTableViewCell(KTUIDetailTableViewCell::Type::Switch, rows);
    m_certificate->setName(localizedText(u"ValidateCertificate"_s));
    m_certificate->setAllowsEditionInNonEditingState(true);
    m_certificate->rightSwitch()->addHandler(Control::ValueChanged, [this] { fieldsDidChange(); });

    for (KTUIDetailTableViewCell **row : {&m_typeRow, &m_pickedFolder}) {
        *row = new KTUIDetailTableViewCell(KTUIDetailTableViewCell::Type::Text, rows);
        (*row)->setValueAlignment(Qt::AlignRight);
        (*row)->setValueEnabled(false);
        (*row)->setAccessory(TableViewCell::Accessory::Disclosure);
        (*row)->setEditingAccessory(TableViewCell::Accessory::Disclosure);
        (*row)->setAccessibleRole(QAccessible::Button);
    }
    m_typeRow->setName(localizedText(u"Type"_s));
    m_typeRow->setValueColor(Theme::Color::SecondaryLabel);
    m_pickedFolder->setName(localizedText(u"DirName"_s));

    m_segments = new SegmentsCell(localizedText(u"Type"_s), rows);
    // A choice by the user is an edit, so it is marked as one here. setType alone doesn't do so,
    // since filling the form calls it as well.
    m_segments->segments->addHandler(Control::ValueChanged, [this] {
        fieldsDidChange();
        setType(KTACAccountType::accountTypeForIdentifier(
            m_typeIdentifiers.value(m_segments->segments->selectedIndex())));
    });

    m_link = new TableViewCell(rows);
    m_link->setTextStyle(Theme::TextStyle::Name);
    m_link->setTextColor(Theme::Color::Accent);
    m_link->setTextAlignment(Qt::AlignHCenter);
    m_link->setAccessibleRole(QAccessible::Button);
    // As children of the viewport they would be shown along with it, though the present type may
    // have no row for them.
    for (QWidget *cell : std::initializer_list<QWidget *>{m_title, m_server, m_folder, m_user, m_password,
             m_certificate, m_typeRow, m_pickedFolder, m_segments, m_link})
        cell->hide();
}

void Editor::viewWillAppear(bool animated) {
    KTUITableViewOrientable::viewWillAppear(animated);
    tableView()->setEditing(true);
    tableView()->reloadData();
    // If a check still runs when the screen comes back, this drops m_check, and checkDidEnd
    // ignores the answer.
    endCheck();
}

void Editor::viewDidAppear(bool animated) {
    KTUITableViewOrientable::viewDidAppear(animated);
    // What was entered goes by Cancel and its key only, not with a press beside the sheet.
    const auto around = navigationController();
    const auto &sheet = around ? around->presentation() : presentation();
    // Gives the editor only while it lives and is in front. While another screen such as the type
    // selector covers it, the sheet follows its ordinary rules.
    const auto shown = [weak = std::weak_ptr(sharedFrom(this))] {
        const auto editor = weak.lock();
        return editor && editor->isAppeared() ? editor : nullptr;
    };
    sheet->setShouldEnd([shown] {
        const auto editor = shown();
        return !editor || (!editor->isChecking() && !editor->hasChanges());
    });
    // The sheet is held weakly, because it keeps this function itself and would otherwise own
    // itself.
    sheet->setEscape([shown, weak = std::weak_ptr(sheet)] {
        if (const auto editor = shown())
            editor->cancelEditing();
        else if (const auto presentation = weak.lock())
            presentation->endByUser();
    });
}

// The busy view is in no layout, so its size is set by hand. The table is reloaded only when the
// new width changes between segments and a plain row, not at each step of a resize.
void Editor::resized() {
    if (m_busyView)
        m_busyView->setGeometry(view()->rect());
    if (showsTypeSegments() != m_hadSegments)
        tableView()->reloadData();
}

// The rows

bool Editor::showsTypeSegments() {
    const qsizetype count = m_typeIdentifiers.size();
    return count > 0 && view()->width() > LeastSegmentWidth * count;
}

// The position in this list is the row in the detail section. It changes with the type, the link
// state and m_showsFolderField, so a change of these needs a reload. Types that require linking
// get the link row in place of the password, and lose the user field once they are linked.
QList<TableViewCell *> Editor::detailCells() const {
    QList<TableViewCell *> cells;
    if (!m_type)
        return cells;
    // The folder that was picked is all there is to it.
    if (m_type->identifier() == KTACAccountTypeIdentifierSecurityScopedURL)
        return {m_pickedFolder};
    if (m_type->isServerAddressSettable())
        cells << m_server;
    if (m_showsFolderField)
        cells << m_folder;
    if (m_type->isUserNameSettable() && !isLinked())
        cells << m_user;
    cells << (m_type->requiresLinking() ? m_link : m_password);
    if (m_type->isValidateCertificateSettable())
        cells << m_certificate;
    return cells;
}

// In the order in which the Return key goes through them. Rows without text entry, such as the
// link and the switch, are left out.
QList<Editor::FieldCell *> Editor::shownFields() const {
    QList<FieldCell *> fields{m_title};
    for (TableViewCell *cell : detailCells()) {
        if (auto *field = dynamic_cast<FieldCell *>(cell))
            fields << field;
    }
    return fields;
}

// A cell that isn't shown gives row -1, which matches no real row; heightForRow relies on this for
// the user field.
IndexPath Editor::indexPathOf(const TableViewCell *cell) const {
    return cell == m_title ? IndexPath{TitleSection, 0}
                           : IndexPath{DetailSection, int(detailCells().indexOf(cell))};
}

// The option rows follow the detail cells, while their manager counts from 0 in its own section 0.
// With four detail cells, row 5 here is its row 1.
int Editor::numberOfRows(TableView *table, int section) {
    return section == DetailSection ? int(detailCells().size()) + m_options->numberOfRows(table, 0) : 1;
}

TableViewCell *Editor::cellForRow(TableView *table, const IndexPath &path) {
    if (path.section == TitleSection)
        return m_title;
    // Goes by what heightForRow has decided instead of measuring again, so that the cell fits the
    // height its row was given.
    if (path.section == TypeSection)
        return m_hadSegments ? static_cast<TableViewCell *>(m_segments) : m_typeRow;
    const auto cells = detailCells();
    // The link texts are renewed whenever a cell is asked for, so after a change of the link state
    // a reload of the table is enough.
    updateLinkCells();
    return path.row < cells.size() ? cells[path.row]
                                   : m_options->cellForRow(table, {0, path.row - int(cells.size())});
}

// A detail row is known by its cell rather than its number, so it stays the same element when a
// row above it comes or goes.
QVariant Editor::elementForRow(TableView *table, const IndexPath &path) {
    const auto cells = detailCells();
    if (path.section != DetailSection)
        return path.section;
    return path.row < cells.size() ? QVariant::fromValue<QObject *>(cells[path.row])
                                   : m_options->elementForRow(table, {0, path.row - int(cells.size())});
}

QString Editor::titleForFooter(TableView *, int section) {
    // Picking a folder uses the same linking state but no browser, so the hint is left out for it.
    const bool isInBrowser =
        section == DetailSection && m_isLinking && !detailCells().contains(m_pickedFolder);
    return isInBrowser ? localizedText(u"Account-SignInInBrowser"_s) : QString();
}

int Editor::heightForRow(TableView *table, const IndexPath &path) {
    // The width may change before the row is made.
    if (path.section == TypeSection)
        m_hadSegments = showsTypeSegments();
    if (path.section == TypeSection && m_hadSegments)
        return SegmentsCell::Height;
    const int height = KTUITableViewOrientable::heightForRow(table, path);
    const int width = std::min(table->width() - 2 * Theme::OuterMargin, Theme::ReadableWidth);
    // Adds room for the note to the user's row, the one field that updateDoneButton gives notes
    // to. The width is worked out as for the card's content, so that the text wraps here as it
    // does when painted.
    return height + (path == indexPathOf(m_user) ? m_user->noteHeight(width - 2 * Theme::CardMargin) : 0);
}

bool Editor::shouldHighlightRow(TableView *table, const IndexPath &path) {
    if (path.section != DetailSection)
        return path.section == TypeSection && !m_hadSegments;
    const auto cells = detailCells();
    return path.row < cells.size() ? cells[path.row] == m_link || cells[path.row] == m_pickedFolder
                                   : m_options->shouldHighlightRow(table, {0, path.row - int(cells.size())});
}

void Editor::didSelectRow(TableView *table, const IndexPath &path) {
    table->deselectRow(path, true);
    // Negative for a detail cell: with four of them, row 2 gives -2 and row 5 gives option row 1.
    // Of the detail cells, only the link and the picked folder are highlighted, and linkOrUnlink
    // serves both.
    const int optionRow = path.row - int(detailCells().size());
    if (path.section == TypeSection)
        chooseType();
    else if (path.section == DetailSection && optionRow < 0)
        linkOrUnlink();
    else if (path.section == DetailSection)
        m_options->didSelectRow(table, {0, optionRow});
}

void Editor::descriptionBasedTableViewManagerAsksPushViewController(KTUIDescriptionBasedTableViewManager *,
    const std::shared_ptr<ViewController> &controller, bool animated) {
    if (const auto navigation = navigationController())
        navigation->push(controller, animated);
}

void Editor::goOnFrom(FieldCell *cell) {
    const auto fields = shownFields();
    // value() gives null past the end, so Return in the last field moves the focus to Done,
    // provided that it is enabled. The row is scrolled into view before its field begins editing.
    if (auto *next = fields.value(fields.indexOf(cell) + 1)) {
        tableView()->scrollToRow(indexPathOf(next), TableView::Scroll::Nearest, false);
        next->rightTF()->beginEditing();
    } else if (m_doneItem->view() && m_doneItem->isEnabled()) {
        m_doneItem->view()->setFocus(Qt::TabFocusReason);
    }
}

// The type

void Editor::setAvailableAccountTypeIdentifiers(const QStringList &identifiers) {
    m_typeIdentifiers = identifiers;
    QStringList names;
    for (const QString &identifier : identifiers)
        names << shortNameOf(KTACAccountType::accountTypeForIdentifier(identifier));
    m_segments->segments->setTitles(names);
    // Keeps the present type if it is still offered, and otherwise goes to the first one.
    const bool isOffered = m_type && identifiers.contains(m_type->identifier());
    setType(isOffered ? m_type : KTACAccountType::accountTypeForIdentifier(identifiers.value(0)));
}

void Editor::setContext(const QVariant &context) {
    if (const QStringList identifiers = context.toStringList(); !identifiers.isEmpty())
        setAvailableAccountTypeIdentifiers(identifiers);
}

void Editor::setType(const Type &type) {
    if (type != m_type) {
        // Whatever comes of a sign-in that still runs, it isn't for this one.
        m_isLinking = false;
        // A sign-in under way carries the older number, so its failure is no longer reported.
        ++m_linkAttempt;
    }
    m_type = type;
    m_typeRow->setString(type ? type->name() : QString());
    // A type that isn't among those offered selects segment 0; no type at all selects none.
    m_segments->setSelectedIndex(
        type ? int(std::max<qsizetype>(m_typeIdentifiers.indexOf(type->identifier()), 0)) : -1);
    typeDidChange();
}

void Editor::typeDidChange() {
    const QString title = m_title->string();
    // A title that the user made up stays. "Office" is kept when the type changes, while an empty
    // title or the name of another type is replaced by the new type's name.
    if (m_type && (title.isEmpty() || isNameOfType(title))) {
        // This also runs in the middle of updateUIWithModel. Putting back the former value, not
        // false, keeps the rest of that filling from counting as edits.
        const bool wasFilling = std::exchange(m_isFilling, true);
        m_title->setString(m_type->name());
        m_isFilling = wasFilling;
    }
    m_folder->setName(localizedText(
        m_type && m_type->identifier() == KTACAccountTypeIdentifierEvernote ? u"Notebook"_s : u"DirName"_s));
    m_folder->rightTF()->setPlaceholderText(m_type && m_type->identifier() == KTACAccountTypeIdentifierSFTP
                                                ? localizedText(u"Account-OwnFolder"_s)
                                                : u"/"_s);
    m_options->setCellsDescriptionFiltering(m_type ? m_type->settableOptions() : QVariantList());
    updateDoneButton();
    tableView()->reloadData();
}

void Editor::chooseType() {
    const auto selector = make<KTUIValueSelectorController>(tableView()->style());
    selector->setTitle(localizedText(u"Type"_s));
    QVariantList identifiers;
    QStringList names;
    for (const QString &identifier : std::as_const(m_typeIdentifiers)) {
        const Type type = KTACAccountType::accountTypeForIdentifier(identifier);
        identifiers << identifier;
        // An identifier without a type is listed as it stands, which keeps titles and values at
        // the same indexes.
        names << (type ? type->name() : identifier);
    }
    selector->setValues(identifiers);
    selector->setTitles(names);
    selector->setIndexForSelectedValue(m_type ? identifiers.indexOf(m_type->identifier()) : -1);
    selector->setDelegate(sharedFrom(this));
    if (const auto navigation = navigationController())
        navigation->push(selector);
}

void Editor::valueSelectorControllerDidSelectValue(
    KTUIValueSelectorController *selector, const QVariant &value) {
    fieldsDidChange();
    setType(KTACAccountType::accountTypeForIdentifier(value.toString()));
    selector->disappear();
}

void Editor::valueSelectorControllerDidCancel(KTUIValueSelectorController *selector) {
    selector->disappear();
}

// The account

void Editor::setAccount(const KTACAccount::Pointer &account) {
    // Edits are made to a copy, so the caller's account stays as it was if the user cancels.
    if (account) {
        m_account = account->copy();
    } else {
        m_account = KTACAccount::accountWithAccountTypeIdentifier(m_typeIdentifiers.value(0));
        m_account->setValidateCertificate(true);
        m_account->setCredential(KTACAccountCredential());
    }
    m_isDirty = m_skipsCheck = false;
    const auto credential = m_account->credential();
    // True for an existing account whose password is already used without a secure connection.
    // checkDidEnd may then leave the connection as it is when the server can't be reached.
    m_wasPlain =
        account && !m_account->useSecureConnection() && credential && !credential->password.isEmpty();
    updateUIWithModel();
}

void Editor::setValue(const QVariant &value, const QString &title) {
    setAccount(objectOf<KTACAccount>(value));
    // A null title keeps the account's own, while an empty one clears the field. It is set last
    // because setAccount fills the field, too.
    if (!title.isNull()) {
        m_isFilling = true;
        m_title->setString(title);
        m_isFilling = false;
    }
}

// Not a mere getter: it writes the fields into m_account, may change the type by the server's
// scheme, and returns the very object being edited. A caller that lets others work on it has to
// copy it first, as beginCheck and linkOrUnlink do.
KTACAccount::Pointer Editor::account() {
    updateModelWithUI();
    return m_account;
}

void Editor::setShowsFolderField(bool shows) {
    m_showsFolderField = shows;
    tableView()->reloadData();
}

void Editor::updateUIWithModel() {
    m_isFilling = true;
    const Type type = m_account->accountType();
    const auto credential = m_account->credential();
    m_title->setString(m_account->title());
    // Other types keep there what nobody can read.
    m_server->setString(type && type->isServerAddressSettable() ? m_account->serverAddress() : QString());
    m_folder->setString(m_account->displayedPath());
    m_user->setString(m_account->username());
    m_password->setString(credential ? credential->password : QString());
    m_certificate->setToggle(m_account->validateCertificate());
    m_options->setDefaults(std::make_shared<QVariantMap>(m_account->options()));
    // Set before the types are offered, so that setType sees no change and leaves a running
    // sign-in alone.
    m_type = type;
    QStringList identifiers = m_typeIdentifiers;
    // An account's own type is offered even if it isn't in the list; otherwise the first one
    // offered would take its place.
    if (type && !identifiers.contains(type->identifier()))
        identifiers << type->identifier();
    setAvailableAccountTypeIdentifiers(identifiers);
    // Taken after the type is set, because settableValues goes by the type's list of options.
    m_knownOptions = settableValues();
    m_isFilling = false;
    updateDoneButton();
}

void Editor::takeTypeOf(const QString &scheme) {
    static const QHash<QString, QString> identifiers{{u"ftp"_s, KTACAccountTypeIdentifierFTP},
        {u"ftps"_s, KTACAccountTypeIdentifierFTP}, {u"sftp"_s, KTACAccountTypeIdentifierSFTP},
        {u"http"_s, KTACAccountTypeIdentifierWebDAV}, {u"https"_s, KTACAccountTypeIdentifierWebDAV},
        {u"dav"_s, KTACAccountTypeIdentifierWebDAV}, {u"davs"_s, KTACAccountTypeIdentifierWebDAV}};
    const QString named = identifiers.value(scheme.toLower());
    const bool isOfThese = m_type && identifiers.values().contains(m_type->identifier());
    if (isOfThese && m_type->identifier() != named && m_typeIdentifiers.contains(named))
        setType(KTACAccountType::accountTypeForIdentifier(named));
}

void Editor::updateModelWithUI() {
    QString server = m_server->string().trimmed();
    const qsizetype schemeEnd = server.indexOf(u"://"_s);
    const QString scheme = server.left(std::max<qsizetype>(schemeEnd, 0));
    if (schemeEnd >= 0)
        server = server.mid(schemeEnd + 3);
    // Nextcloud shows it with its scheme, which many leave out.
    takeTypeOf(schemeEnd < 0 && server.contains(u"/remote.php/"_s) ? u"https"_s : scheme);
    // The comparisons come after takeTypeOf, which may change m_type, and before the setters
    // below, which would make the old and new values equal.
    const bool isOtherType = m_type != m_account->accountType();
    const bool hasServer = m_type && m_type->isServerAddressSettable();
    const bool isOtherServer = isOtherType || (hasServer && server != m_account->serverAddress());

    // Another user's folder has another address.
    const bool isOtherFolder = isOtherServer || m_user->string() != m_account->username() ||
                               m_folder->string() != m_account->displayedPath();

    m_account->setTitle(m_title->string());
    // A type without an address field keeps its own data there, so the address is cleared only
    // when the type has changed.
    if (hasServer || isOtherType)
        m_account->setServerAddress(hasServer ? server : u""_s);
    m_account->setUsername(m_user->string());
    m_account->setAccountType(m_type);
    // Comes after the address, the user and the type have been set, since the folder's address
    // depends on whose it is.
    if (isOtherFolder)
        m_account->nameFolder(m_folder->string());
    // Can only turn from true to false: what held for one server isn't carried over to another,
    // even if the first is entered again.
    m_wasPlain &= !isOtherServer;
    m_account->setValidateCertificate(m_certificate->toggle());
    // As in "https" and "ftps". Without a scheme, the check finds out what another server speaks. What it has
    // found out, or the user has answered, holds until something else is entered.
    if (isOtherServer || (schemeEnd >= 0 && !m_skipsCheck))
        m_account->setUseSecureConnection(scheme.endsWith(u's', Qt::CaseInsensitive));
    // A type that requires linking has its credential from the sign-in, so it is left alone here,
    // and dropped only when the account comes from another type.
    if (m_type && !m_type->requiresLinking())
        m_account->setCredential(KTACAccountCredential{.password = m_password->string()});
    else if (isOtherType)
        m_account->setCredential(std::nullopt);
    // What else is among them was learnt from the server, or agreed to for it.
    if (isOtherServer)
        *m_options->defaults() = settableValues();
    // Begins with the stored options, which may hold answers from ask, and lets the settable
    // values replace those of the same key.
    QVariantMap options = *m_options->defaults();
    options.insert(settableValues());
    m_account->setOptions(options);
}

// An option that was never touched counts with its default, so it compares equal to one set to
// that same value. Entries without a key or a value are left out.
QVariantMap Editor::settableValues() const {
    QVariantMap values;
    for (const QVariant &element : m_type ? m_type->settableOptions() : QVariantList()) {
        const QVariantMap entry = element.toMap();
        const QString key = entry.value(u"Key"_s).toString();
        const QVariant value = m_options->defaults()->value(key, entry.value(u"DefaultValue"_s));
        if (!key.isEmpty() && value.isValid())
            values.insert(key, value);
    }
    return values;
}

// A password needs a user name, but a user without a password is accepted, and so are both left
// empty. Types that require linking aren't tested for this.
bool Editor::areFieldsValid() const {
    const bool hasPassword = m_type && !m_type->requiresLinking() && !m_password->string().isEmpty();
    return m_type && !(hasPassword && m_user->string().isEmpty());
}

void Editor::fieldsDidChange() {
    m_isDirty = true;
    // What the last check has found no longer applies. Options are covered apart from this, by the
    // comparison in doneEditing.
    m_skipsCheck = false;
    updateDoneButton();
}

void Editor::updateDoneButton() {
    const bool isValid = areFieldsValid();
    m_doneItem->setEnabled(isValid && !isChecking());
    const QString note = isValid || !m_type ? QString() : localizedText(u"Account-PasswordNeedsUser"_s);
    // This runs at each keystroke, so the table is reloaded only when the note appears or goes,
    // which changes the height of its row.
    if (note == m_user->note())
        return;
    m_user->setNote(note);
    tableView()->reloadData();
}

// Ending

void Editor::finish(const QVariant &value) {
    // The copy keeps the function alive during the call, even if the call lets go of the editor.
    // An invalid value means that nothing is to be taken, and then the title is empty, too.
    if (const auto completion = m_completion)
        completion(value, value.isValid() ? m_title->string() : QString(), {});
    else
        disappear();
}

void Editor::cancelEditing() {
    if (!isChecking())
        return finish({});
    // During a check, the first Cancel ends just the check and leaves the form open; the next one
    // closes it. The answer may still come, but endCheck drops m_check, so checkDidEnd ignores it.
    m_check->cancel();
    endCheck();
}

void Editor::doneEditing() {
    if (isChecking() || !areFieldsValid())
        return;
    // Holds after a check has ended, good or bad, as long as neither fields nor options were
    // changed since. After a failure, a second Done thus takes the account as entered.
    if (m_skipsCheck && settableValues() == m_knownOptions)
        finish(variantOf(account()));
    else
        beginCheck();
}

void Editor::beginCheck() {
    // Not among the operations that others list.
    m_check = std::make_shared<KTNSProgress>();
    m_busyView = new BusyView(view());
    m_busyView->setGeometry(view()->rect());
    m_busyView->show();
    tableView()->setEnabled(false);
    updateDoneButton();
    // The capture is worked out here, before the job is queued, so the fields are read on this
    // thread and the check has an account of its own. The progress goes along and comes back with
    // the answer, to tell this check from a later one.
    validationQueue()->async([checked = account()->copy(), check = m_check,
                                 answer = postedWhileAlive(this, &Editor::checkDidEnd)] {
        const bool isValid = checked->validateAccount(check);
        answer(check, checked, isValid);
    });
}

void Editor::endCheck() {
    // Has to come before updateDoneButton, which keeps Done disabled during a check.
    // viewWillAppear calls this without a check, too, so there may be no busy view.
    m_check.reset();
    if (m_busyView) {
        m_busyView->hide();
        m_busyView->deleteLater();
    }
    tableView()->setEnabled(true);
    updateDoneButton();
}

void Editor::checkDidEnd(
    const std::shared_ptr<KTNSProgress> &check, const KTACAccount::Pointer &checked, bool isValid) {
    // A check that was given up changes nothing any more.
    if (check != m_check)
        return;
    endCheck();
    m_skipsCheck = true;
    if (isValid) {
        // The checked copy replaces the edited account, as the check may have learnt things about
        // the server. The fields and the known options are renewed from it, so that doneEditing
        // finds nothing changed and finishes without another check.
        m_account = checked;
        updateUIWithModel();
        doneEditing();
        return;
    }
    // The user may take the account all the same. No password goes out without TLS, unless the server has
    // none and the user agrees; what went that way before goes on, until the server is found to speak it.
    const auto question = AccountQuestion::ofError(check->error());
    // The connection is left as it was only if the password went without TLS before and the check
    // ended in a question or never reached the server. In the other cases, what the check found
    // out is taken over.
    if (!m_wasPlain || !(question || isUnreachedAccountServer(check->error())))
        m_account->takeConnectionOf(*checked);
    m_knownOptions = settableValues();
    if (question)
        return ask(*question);
    const bool isFolder = isWrongAccountFolder(check->error()) && detailCells().contains(m_folder);
    // The check makes a folder that only the account names.
    const bool isMissing = isFolder && check->error().isNoSuchFile();
    const bool isPicked = detailCells().contains(m_pickedFolder);
    // A general text, which the first case below that fits replaces with a more exact one. Those
    // that speak of a field apply only if that field is shown.
    QString reason = accountErrorText(check->error());
    if (isPicked && !isLinked())
        reason = localizedText(u"Account-NoFolder"_s);
    else if (isMissing)
        reason = localizedText(u"Account-FolderMissing"_s);
    else if (check->error().is(UrlErrorDomain, UrlError::BadURL) && detailCells().contains(m_server))
        reason = localizedText(u"Account-NoAddress"_s);
    else if (isUntrustedCertificate(check->error()) && detailCells().contains(m_certificate))
        reason =
            format(localizedText(u"Account-OwnCertificateSwitch"_s), localizedText(u"ValidateCertificate"_s));
    using Alert = KTUIAlertControllerManager;
    const auto alert = Alert::alertControllerWithTitle(
        localizedText(isFolder || isPicked ? u"Account-FolderFailed"_s : u"CannotConnectToServer"_s), reason,
        Alert::Style::ActionSheet);
    alert->addCancelActionWithTitle(localizedText(u"OkButtonTitle"_s));
    // What is likely to be wrong.
    const bool isLogin = isWrongAccountLogin(check->error());
    // Once the alert is closed, a refused login leads to the password and a wrong folder to the
    // folder field, with the old text selected for typing over. Nothing happens if the field isn't
    // shown or the screen is no longer in front.
    alert->setCompletionHandler(whileAlive(this, [isLogin, isFolder, isMissing](Editor &self) {
        const auto fields = self.shownFields();
        auto *field = isLogin ? self.m_password : isFolder && !isMissing ? self.m_folder : self.m_server;
        if (!fields.contains(field) || !self.isAppeared())
            return;
        field->rightTF()->beginEditing();
        field->rightTF()->selectAll();
    }));
    alert->presentFromViewController(sharedFrom(this), m_doneItem);
}

void Editor::ask(const AccountQuestion &question) {
    using Alert = KTUIAlertControllerManager;
    const auto alert =
        Alert::alertControllerWithTitle(question.title, question.message, Alert::Style::ActionSheet);
    alert->addActionWithTitle(question.consent, AlertAction::Style::Destructive,
        whileAlive(this, [answer = question.answer](Editor &self, const auto &) {
            // The consent goes among the options, which beginCheck writes into the account before
            // it checks again. It is lost when another server is entered, since updateModelWithUI
            // then keeps just the settable values.
            self.m_options->defaults()->insert(answer);
            self.beginCheck();
        }));
    alert->addCancelActionWithTitle();
    alert->presentFromViewController(sharedFrom(this), m_doneItem);
}

void Editor::linkOrUnlink() {
    // The user may go on entering things, while the linker has its own.
    const KTACAccount::Pointer account = this->account()->copy();
    // Another folder takes the place of one that was picked.
    const bool links = !isLinked() || detailCells().contains(m_pickedFolder);
    // The number is raised as the function is made, so each attempt has its own. A failure counts
    // only for the latest attempt, while a late success is still taken if the type is the same.
    const auto completion =
        whileAlive(this, [links, account, title = account->title(), attempt = ++m_linkAttempt](
                             Editor &self, bool success, const Error &error) {
            // Another one may have taken its place.
            if (!success && attempt != self.m_linkAttempt)
                return;
            self.m_isLinking = false;
            if (success && self.m_type == account->accountType()) {
                // Has to come before m_skipsCheck is set, since takeLink ends in fieldsDidChange,
                // which clears it. After unlinking, Done then passes without a check.
                self.takeLink(*account, title);
                // Nobody has to be told that it can't be used now.
                self.m_skipsCheck = !links;
            } else if (links && error && !error.isCancelled()) {
                KTUIAlertControllerManager::infoAlertControllerWithTitle(
                    localizedText(u"Account-LinkFailed"_s), UserAlert::reasonOf(error))
                    ->presentFromViewController(self.sharedFrom(&self));
            }
            self.tableView()->reloadData();
        });
    // Set before the linker is called, so that a completion that comes at once can clear it again.
    m_isLinking = links;
    if (links)
        account->linkAccountPresentingController(sharedFrom(this), completion);
    else
        account->unlinkAccountCompletion(completion);
    tableView()->reloadData();
}

// Takes from the sign-in what it knows and leaves the rest as the user has entered it meanwhile. A
// title "Cloud" that is still "Cloud" gives way to the linked account's title, but one that was
// changed to "Work" during the sign-in stays.
void Editor::takeLink(const KTACAccount &linked, const QString &formerTitle) {
    const KTACAccount::Pointer account = this->account();
    if (account->title() == formerTitle)
        account->setTitle(linked.title());
    account->setServerAddress(linked.serverAddress());
    account->setUsername(linked.username());
    account->setCredential(linked.credential());
    // Another user's folder has another address.
    account->nameFolder(account->displayedPath());
    updateUIWithModel();
    // Filling the form doesn't count as an edit, so the link is marked as one here.
    fieldsDidChange();
}

bool Editor::isLinked() const {
    // m_account keeps its former type until the fields are next read back. Comparing the types
    // keeps that account's link from being shown for a type just chosen.
    return m_type && m_type->requiresLinking() && m_type == m_account->accountType() && m_account->isLinked();
}

void Editor::updateLinkCells() {
    const QString user = m_user->string();
    m_pickedFolder->setString(isLinked() ? user : localizedText(u"PickerChoose"_s));
    // A user name made up by the linker would tell the user nothing, so the link row then has the
    // plain text without a name.
    if (!isLinked())
        m_link->setText(localizedText(u"Link account"_s));
    else if (user.isEmpty() || KTACAccountLinker::isGeneratedUserName(user))
        m_link->setText(localizedText(u"Unlink account"_s));
    else
        m_link->setText(format(localizedText(u"Unlink item"_s), user));
    // Cells are asked for often; the ring is made or taken away only when the state has changed,
    // so a running one isn't started afresh.
    if (m_isLinking == bool(m_link->accessoryView()))
        return;
    auto *ring = m_isLinking ? new ActivityIndicator : nullptr;
    if (ring)
        ring->startAnimating();
    m_link->setAccessoryView(ring);
}
