/*
 * Builds the table on which the user picks mail, an account or another program to send to, or, in
 * the settings, the default destination. The current type is kept within what is offered and
 * decides, through rowsIn() and showsAccountsIn(), what each section holds. Sections with accounts
 * are passed on to the base class; the others are made from the rows listed here. A change of the
 * offered types goes through offerDidChange(), which renames the segments, settles the type again
 * and reloads. init() comes before the view loads, as it gives the base class its sections and
 * settles the first type.
 */
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"

#include "InHouseLibrary/Accounts/SegmentsCell.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "Platform/Interface/ActivityIndicator.h"
#include "Platform/Optional/MailComposer.h"
#include "Platform/Settings/Defaults.h"

#include <QStyle>

using Selector = KTUISendSelectorViewController;

namespace {
// These are the five sections that numberOfSections() answers. One with nothing to show stays in
// the table with no rows, so the numbers hold for whichever type is chosen. ValueSection and
// SecondSection change their content with it: accounts and found servers, or the fields of a mail
// and its button.
enum Section { SegmentSection, ValueSection, SecondSection, PasswordSection, NoDefaultSection };
const QString savedTypeKey = u"KTUISendSelectorViewControllerSavedType"_s;

// The newest entry, as the lists are kept newest first. An empty or absent list gives an empty
// text.
QString firstText(const QString &key) {
    return Defaults::standard().array(key).value(0).toString();
}
} // namespace

/// Does something at once, and shows while it lasts.
class Selector::ButtonCell : public TableViewCell {
public:
    ButtonCell()
        : m_ring(new ActivityIndicator(this)) {
        setTextStyle(Theme::TextStyle::Name);
        setTextColor(Theme::Color::Accent);
        setTextAlignment(Qt::AlignHCenter);
        setAccessibleRole(QAccessible::Button);
    }
    void setBusy(bool isBusy) { isBusy ? m_ring->startAnimating() : m_ring->stopAnimating(); }

protected:
    // Centring first sets the height at which the ring stands, then it moves to the right edge.
    // visualRect() mirrors the result where the layout runs from right to left.
    void layoutContent(const QRect &content) override {
        QRect ring({}, m_ring->sizeHint());
        ring.moveCenter(content.center());
        ring.moveRight(content.right());
        m_ring->setGeometry(QStyle::visualRect(layoutDirection(), content, ring));
    }

private:
    ActivityIndicator *const m_ring;
};

void Selector::init() {
    KTUIAccountSelectorViewController::init();
    // The qualified call is needed because this class deletes its own setDelegate(): the screen
    // itself answers for the base class's choices.
    KTUIAccountSelectorViewController::setDelegate(sharedFrom(this));
    setSectionForValues(ValueSection);
    setSectionForBonjourList(SecondSection);
    m_showsMail = MailComposer::create() != nullptr;
    m_to = firstText(EmailAddressesKey);
    m_subject = firstText(EmailTitlesKey);
    // Without an earlier subject the placeholder stands here until setItems() puts a name in its
    // place.
    if (m_subject.isEmpty())
        m_subject = u"$n"_s;
    // None is never among the offered types, so this settles on the first that is: Email where
    // there is a composer, otherwise Server.
    setType(Type::None);
}

void Selector::viewDidLoad() {
    KTUIAccountSelectorViewController::viewDidLoad();
    m_segments = new SegmentsCell(title(), tableView()->viewport());
    // The segments stand in the order of shownTypes(), so an index counts in both. An index
    // outside the list gives None, which setType() turns into the first offered type.
    m_segments->segments->addHandler(Control::ValueChanged,
        [this] { setType(shownTypes().value(m_segments->segments->selectedIndex()), true); });
    offerDidChange();
}

void Selector::viewWillAppear(bool animated) {
    setCanBrowseBonjour(m_showsAccounts && m_canBrowse);
    // What the last visit chose is forgotten, so that the delegate doesn't take it for a choice of
    // this one.
    m_serverWasSelected = false;
    m_serverDescription.clear();
    KTUIAccountSelectorViewController::viewWillAppear(animated);
}

// What is offered

QList<Selector::Type> Selector::shownTypes() const {
    QList<Type> types;
    if (m_showsMail)
        types << Type::Email;
    if (m_showsAccounts)
        types << Type::Server;
    if (m_showsApp)
        types << Type::More;
    return types;
}

// Titles come first, because setType() then selects an index among them. The reload is needed even
// where the type stays: the row of segments comes and goes with the number of types. Before the
// view has loaded there are no segments, and viewDidLoad() calls this again.
void Selector::offerDidChange() {
    if (m_segments) {
        QStringList titles;
        for (const Type type : shownTypes())
            titles << localizedText(type == Type::Email    ? u"Email"_s
                                    : type == Type::Server ? u"Server"_s
                                                           : u"More"_s);
        m_segments->segments->setTitles(titles);
    }
    setType(m_type);
    reload();
}

void Selector::setShowsSendMail(bool shows) {
    m_showsMail = shows;
    offerDidChange();
}

void Selector::setShowsSendToAccount(bool shows) {
    m_showsAccounts = shows;
    offerDidChange();
}

void Selector::setShowsSendToApp(bool shows) {
    m_showsApp = shows && !isSetting();
    offerDidChange();
}

void Selector::setShowsEncryptionOption(bool shows) {
    m_showsEncryption = shows;
    reload();
}

void Selector::setCanEditAccounts(bool can) {
    // Kept apart from what the base class is told, so that setType() can bring editing back when
    // the user returns to the accounts.
    m_canEditAccounts = can;
    setCanEditValues(can && m_type == Type::Server);
}

// The wish is tried first, then the types in their fixed order. If Server is asked for while only
// mail and other programs are offered, Email and More are left of the wishes, and Email is taken.
// With nothing offered the type is None and the selected segment -1.
void Selector::setType(Type type, bool) {
    QList<Type> wishes{type, Type::Email, Type::Server, Type::More};
    const auto shown = shownTypes();
    wishes.removeIf([&shown](Type wish) { return !shown.contains(wish); });
    const Type previous = std::exchange(m_type, wishes.value(0, Type::None));
    if (m_type != Type::Server)
        setEditing(false);
    setCanEditValues(m_canEditAccounts && m_type == Type::Server);
    if (m_segments)
        m_segments->setSelectedIndex(int(shown.indexOf(m_type)));
    if (m_type != previous)
        reload();
}

void Selector::saveType() const {
    // Stored as the enum's number, with Email as 1 and Server as 2, so a new order of the types
    // would change what stored values mean.
    Defaults::standard().set(savedTypeKey, int(m_type));
}

void Selector::restoreType(bool animated) {
    // A stored type that is no longer offered gives way to the first that is.
    setType(Type(Defaults::standard().integer(savedTypeKey)), animated);
}

// Only accounts can be edited, but leaving the editing state always passes, since setType() ends
// it after the type has already changed.
void Selector::setEditing(bool isEditing, bool animated) {
    if (!isEditing || m_type == Type::Server)
        KTUIAccountSelectorViewController::setEditing(isEditing, animated);
}

bool Selector::showsDiscoveredServices() const {
    return m_showsAccounts && !isSetting() && m_type == Type::Server &&
           KTUIAccountSelectorViewController::showsDiscoveredServices();
}

// The values

void Selector::setItems(const QList<SendItem::Pointer> &items) {
    m_items = items;
    setTitleString(m_subject);
}

void Selector::setToString(const QString &recipients) {
    m_to = recipients;
    reload();
}

// Placeholders take the name of the first item. "$n" with an item named "Notes" becomes "Notes";
// while there are no items the format is kept as it is.
void Selector::setTitleString(const QString &subject) {
    m_subject =
        m_items.isEmpty() ? subject : subjectFromFormat(subject, QStringList{m_items.first()->name()});
    reload();
}

void Selector::setEncryptionPassword(const QString &password) {
    m_password = password;
    // The encrypted form belongs to the former password. If it stayed, an emptied password would
    // still be shown as set.
    m_encryptedPassword.clear();
    reload();
}

// The table

bool Selector::showsAccountsIn(int section) const {
    return m_type == Type::Server && (section == ValueSection || section == SecondSection);
}

// Sections that show accounts get none of the account rows from here, so rowAt() gives None for
// them, by which the other methods tell them apart. The segments appear only where there is a
// choice between at least two types.
QList<Selector::Row> Selector::rowsIn(int section) const {
    const bool isMail = m_type == Type::Email;
    QList<Row> rows;
    if (section == SegmentSection && shownTypes().size() > 1)
        rows << Row::Segments;
    else if (section == ValueSection && isMail)
        rows << Row::To << Row::Subject;
    else if (section == ValueSection && m_type == Type::More)
        rows << Row::App;
    else if (section == SecondSection && isMail)
        rows << Row::SendMail;
    else if (section == NoDefaultSection && isSetting())
        rows << Row::NoDefault;
    // Appended after the chain above, so a mail has its password below To and Subject in the same
    // section, while accounts have it in a section of its own. Type More has none.
    if (m_showsEncryption &&
        (isMail ? section == ValueSection : section == PasswordSection && m_type == Type::Server))
        rows << Row::Password;
    return rows;
}

int Selector::numberOfRows(TableView *table, int section) {
    return showsAccountsIn(section) ? KTUIAccountSelectorViewController::numberOfRows(table, section)
                                    : int(rowsIn(section).size());
}

QVariant Selector::elementForRow(TableView *table, const IndexPath &path) {
    return showsAccountsIn(path.section) ? KTUIAccountSelectorViewController::elementForRow(table, path)
                                         : QVariant(int(rowAt(path)));
}

QString Selector::titleForHeader(TableView *table, int section) {
    return showsAccountsIn(section) ? KTUIAccountSelectorViewController::titleForHeader(table, section)
                                    : QString();
}

// Notes follow the rows present. In the settings, a mail with the encryption option gets the notes
// on subject and archive under one section, joined by a space.
QString Selector::titleForFooter(TableView *, int section) {
    const auto rows = rowsIn(section);
    QStringList notes;
    if (isSetting() && rows.contains(Row::Subject))
        notes << localizedText(u"Send-SubjectNote"_s);
    if (rows.contains(Row::Password))
        notes << localizedText(u"Send-ArchiveNote"_s);
    if (!isSetting() && rows.contains(Row::SendMail))
        notes << noteForBrowsers();
    return notes.join(u' ');
}

int Selector::heightForRow(TableView *table, const IndexPath &path) {
    return rowAt(path) == Row::Segments ? SegmentsCell::Height
                                        : KTUIAccountSelectorViewController::heightForRow(table, path);
}

bool Selector::shouldHighlightRow(TableView *table, const IndexPath &path) {
    return rowAt(path) != Row::Segments && KTUIAccountSelectorViewController::shouldHighlightRow(table, path);
}

bool Selector::canEditRow(TableView *table, const IndexPath &path) {
    return showsAccountsIn(path.section) && KTUIAccountSelectorViewController::canEditRow(table, path);
}

TableViewCell *Selector::valueCell(TableView *table, Row row) {
    auto *cell = table->dequeue<KTUIDetailTableViewCell>(u"SendValue"_s);
    cell->setType(KTUIDetailTableViewCell::Type::Text);
    cell->setValueEnabled(false);
    cell->setValueAlignment(Qt::AlignRight);
    cell->setNameSize(0);
    cell->setName(nameOf(row));
    // Of a password only its presence is shown, whether it is held as plain text or still
    // encrypted.
    cell->setString(
        row == Row::To ? m_to
        : row == Row::Subject
            ? m_subject
            : localizedText(m_password.isEmpty() && m_encryptedPassword.isEmpty() ? u"None"_s : u"Set"_s));
    cell->setAccessory(TableViewCell::Accessory::Disclosure);
    cell->setEditingAccessory(TableViewCell::Accessory::Disclosure);
    cell->setAccessibleRole(QAccessible::Button);
    return cell;
}

TableViewCell *Selector::cellForRow(TableView *table, const IndexPath &path) {
    const Row row = rowAt(path);
    if (row == Row::Segments)
        return m_segments;
    if (row == Row::To || row == Row::Subject || row == Row::Password)
        return valueCell(table, row);
    // In the settings this row is a choice to be marked like the others, so it goes on to the
    // common cell below.
    if (row == Row::SendMail && !isSetting()) {
        auto *button = table->dequeue<ButtonCell>(u"SendMail"_s);
        button->setText(localizedText(u"Button-WriteEmail"_s));
        button->setBusy(m_isBusy);
        return button;
    }
    auto *cell = showsAccountsIn(path.section) ? KTUIAccountSelectorViewController::cellForRow(table, path)
                                               : table->dequeue(u"SendChoice"_s);
    if (row != Row::None)
        cell->setText(nameOf(row));
    // Rows without an account, such as the one for adding, keep the look the base class gave them.
    if (isSetting() && (row != Row::None || accountAtIndexPath(path))) {
        const auto mark =
            isChosen(path) ? TableViewCell::Accessory::Checkmark : TableViewCell::Accessory::None;
        // None is set as well, since a reused cell may still carry the mark of another row.
        cell->setAccessory(mark);
        // An unmarked account keeps the editing accessory of the base class; a marked one shows
        // its mark while editing too.
        if (mark != TableViewCell::Accessory::None || row != Row::None)
            cell->setEditingAccessory(mark);
    }
    return cell;
}

QString Selector::nameOf(Row row) {
    static const QHash<Row, QString> names{{Row::To, u"To:"_s}, {Row::Subject, u"Subject:"_s},
        {Row::Password, u"EncryptionSettingTitle"_s}, {Row::SendMail, u"Send-EmailEach"_s},
        {Row::App, u"App"_s}, {Row::NoDefault, u"NoDefaultSendServer"_s}};
    return localizedText(names.value(row));
}
