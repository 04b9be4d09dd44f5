/*
 * Shows a sheet with a card for the program and, below it, a list of rows that open further
 * screens. The constructor builds m_rows once, leaving out what isn't available, and each row
 * carries its title and its action. The table methods index that list by row number in section 1,
 * while section 0 holds only the program card. Most actions go through push(), which needs a
 * surrounding navigation controller and does nothing without one.
 */
#include "Sonvera/Information/InfoViewController.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "InHouseLibrary/Interface/Settings/KTUISettingsViewController.h"
#include "InHouseLibrary/Services/KTCheckIn.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Settings/Bundle.h"
#include "Sonvera/Information/HelpTOCController.h"
#include "Sonvera/Information/RunningOperationsViewController.h"
#include "Sonvera/Serving/MemoSharing.h"

#include <QIcon>
#include <QPainter>

using Words = SettingsDescriptionWords;

namespace {
/// The program's picture, name and version.
class ProgramCell : public TableViewCell {
public:
    ProgramCell() {
        setText(Identity::name);
        setDetailText(format("%@ %@", localizedText(u"Information-Version"_s), Identity::version));
        setTextStyle(Theme::TextStyle::MemoTitle);
    }
    int heightForWidth(int) const override { return Theme::heightFor(80, 42); }

protected:
    void paintContent(QPainter &painter, const QRect &content) override {
        constexpr int Size = 52, Gap = 12;
        const bool isMirrored = layoutDirection() == Qt::RightToLeft;
        // Static, so the file is looked up at the first painting and the icon is then shared by
        // later ones.
        static const QIcon icon(Bundle::mainBundle()->pathForResource(u"icon"_s, u"svg"_s));
        // QRect::right() is the last column inside, hence the 1. In a mirrored content from 0 to
        // 299 the icon starts at 299 + 1 - 52 = 248 and ends flush with the edge.
        icon.paint(&painter, isMirrored ? content.right() + 1 - Size : content.left(),
            content.top() + (content.height() - Size) / 2, Size, Size);
        const int room = Size + Gap;
        // The base class paints the texts in what the icon leaves. In the mirrored example they
        // end at 299 - 64 = 235, which keeps the 12 columns of the gap free before 248.
        TableViewCell::paintContent(
            painter, content.adjusted(isMirrored ? 0 : room, 0, isMirrored ? -room : 0, 0));
    }
};
} // namespace

InfoViewController::InfoViewController()
    : KTUITableViewOrientable(TableView::Style::Grouped) {
    setTitle(localizedText(u"Information"_s));
    setPreferredContentSize({540, 480});
    setRightBarButtonItems(
        BarButtonItems{make<BarButtonItem>(
            localizedText(u"DoneButtonTitle"_s), [this] { dismiss(); }, BarButtonItem::Style::Done)},
        0);

    // The actions capture this without owning it, which holds because they are stored in this
    // object. The order here is the order on screen.
    m_rows = {
        {localizedText(u"Help"_s), [this] { push(make<HelpTOCController>()); }},
        {localizedText(u"Progresses"_s), [this] { push(make<RunningOperationsViewController>()); }},
    };
    if (!KTLibrarySettings::sharedSettings().objectForKey(u"TutorialURL"_s).toString().isEmpty())
        m_rows << Row{localizedText(u"Information-Tutorial"_s),
            [this] { KTCheckIn::presentTutorialFromViewController(sharedFrom(this)); }};
    // The row depends on whether the server's class is registered, so a program built without it
    // shows no sharing.
    if (ClassRegistry::shared().contains(u"SVWebDAVRecordingServer"_s))
        m_rows << Row{localizedText(u"Settings-Sharing"_s), [this] { openSharing(); }, true};
}

/// The pane of the settings that this row tells of.
void InfoViewController::openSharing() {
    const QString name = KTUISettingsViewController::defaultSettingsFileName();
    const QVariantMap settings = settingsDescriptionFromFile(name);
    // Compares the untranslated title, so the pane is found in whatever language is shown. The
    // first match wins; without one, nothing opens.
    for (const QVariant &entry : settings.value(Words::BaseKeyPreferenceSpecifiers).toList()) {
        QVariantMap pane = entry.toMap();
        if (pane.value(Words::KeyTitle) != u"Settings-Sharing"_s)
            continue;
        // The helper class stands at the top level of the settings, but the pane is handed over
        // alone and has to bring it along. Only this copy of the pane changes.
        pane[Words::BaseKeyHelperClass] = settings.value(Words::BaseKeyHelperClass);
        const auto screen = make<KTUISettingsViewController>();
        screen->setTitle(localizedText(u"Settings-Sharing"_s));
        screen->cellManager()->setCellsDescriptionAndHelperFiltering(pane);
        push(screen);
        return;
    }
}

void InfoViewController::push(const std::shared_ptr<ViewController> &screen) {
    if (const auto navigation = navigationController())
        navigation->push(screen);
}

// The program has a card of its own.
int InfoViewController::numberOfSections(TableView *) {
    return 2;
}

int InfoViewController::numberOfRows(TableView *, int section) {
    return section == 0 ? 1 : int(m_rows.size());
}

QVariant InfoViewController::elementForRow(TableView *, const IndexPath &path) {
    // Gives 0 for the program card and 1, 2, 3 and so on for the rows below. The sums are distinct
    // only because section 0 has a single row; a second one there would share its value with the
    // first row of section 1.
    return path.section + path.row;
}

int InfoViewController::heightForRow(TableView *table, const IndexPath &path) {
    // The cell's height doesn't depend on the width, so a temporary cell and a width of 0 will do.
    return path.section == 0 ? ProgramCell().heightForWidth(0)
                             : KTUITableViewOrientable::heightForRow(table, path);
}

TableViewCell *InfoViewController::cellForRow(TableView *table, const IndexPath &path) {
    if (path.section == 0)
        return table->dequeue<ProgramCell>(u"Program"_s);
    auto *cell = table->dequeue<KTUIDetailTableViewCell>(u"Row"_s);
    cell->setName(m_rows[path.row].title);
    cell->setAccessory(TableViewCell::Accessory::Disclosure);
    // Rows without an address are finished here; what follows fills in the value beside the title.
    if (!m_rows[path.row].hasAddress) {
        cell->setType(KTUIDetailTableViewCell::Type::Plain);
        return cell;
    }
    showMemoAddressIn(cell);
    cell->setValueAlignment(Qt::AlignRight);
    cell->setValueEnabled(false);
    return cell;
}

bool InfoViewController::shouldHighlightRow(TableView *, const IndexPath &path) {
    return path.section > 0;
}

void InfoViewController::didSelectRow(TableView *table, const IndexPath &path) {
    table->deselectRow(path, true);
    // The row number alone picks the action. This relies on shouldHighlightRow() refusing the
    // program card, whose row 0 would otherwise stand for the help.
    m_rows[path.row].open();
}
