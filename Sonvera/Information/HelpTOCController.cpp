/*
 * Lists the help pages named in a bundled property list and opens the chosen one, with a last row
 * for mail to the support where that is possible. The constructor fixes both the entries and the
 * support row, so the row count stays the same while the screen lives.
 */
#include "Sonvera/Information/HelpTOCController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/MailFailure.h"
#include "InHouseLibrary/Services/KTCheckIn.h"
#include "InHouseLibrary/Usage/CrashReports.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Settings/Bundle.h"
#include "Sonvera/Information/HelpViewController.h"

HelpTOCController::HelpTOCController()
    : KTUITableViewOrientable(TableView::Style::Grouped)
    , m_hasSupport(
          KTCheckIn::shared()->loginDictionary().value(u"support"_s).toBool() && KT_canMailSupport()) {
    setTitle(localizedText(u"Help"_s));
    const QString path = Bundle::mainBundle()->pathForResource(u"Help"_s, u"plist"_s);
    // An entry that lacks one of the keys still gets a row, with an empty string in its place.
    for (const QVariant &entry : PropertyList::readFile(path).toList()) {
        const QVariantMap map = entry.toMap();
        m_entries << Entry{map.value(u"Title"_s).toString(), map.value(u"Page"_s).toString()};
    }
}

int HelpTOCController::numberOfRows(TableView *, int) {
    // The flag counts as 0 or 1: five pages with support make six rows, and row 5 is the support.
    return int(m_entries.size()) + m_hasSupport;
}

QVariant HelpTOCController::elementForRow(TableView *, const IndexPath &path) {
    // The support row has no entry behind it, so isSupport() must be asked before m_entries is
    // indexed, here as in the other methods.
    return isSupport(path.row) ? QString() : m_entries[path.row].page;
}

TableViewCell *HelpTOCController::cellForRow(TableView *table, const IndexPath &path) {
    auto *cell = table->dequeue(u"Page"_s);
    cell->setText(isSupport(path.row) ? localizedText(u"Help-Support"_s) : m_entries[path.row].title);
    cell->setTextStyle(Theme::TextStyle::Name);
    cell->setTextColor(Theme::Color::SecondaryLabel);
    cell->setAccessory(TableViewCell::Accessory::Disclosure);
    return cell;
}

void HelpTOCController::didSelectRow(TableView *table, const IndexPath &path) {
    table->deselectRow(path, true);
    if (isSupport(path.row))
        return KT_mailSupportWithLatestCrashReport(tellMailFailure);
    if (const auto navigation = navigationController())
        navigation->push(make<HelpViewController>(m_entries[path.row].title, m_entries[path.row].page));
}
