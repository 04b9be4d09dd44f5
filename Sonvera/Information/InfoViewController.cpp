#include "Sonvera/Information/InfoViewController.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controllers/KTUIWebViewController.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/Identity.h"
#include "Sonvera/Information/HelpTOCController.h"
#include "Sonvera/Information/RunningOperationsViewController.h"

InfoViewController::InfoViewController()
    : KTUITableViewOrientable(TableView::Style::Grouped) {
    setTitle(localizedText(QStringLiteral("Information")));
    setPreferredContentSize({540, 480});
    setRightBarButtonItems(BarButtonItems{make<BarButtonItem>(
                               localizedText(QStringLiteral("DoneButtonTitle")), [this] { dismiss(); },
                               BarButtonItem::Style::Done)},
        0);

    m_rows = {
        {localizedText(QStringLiteral("Information-Version")), {}},
        {localizedText(QStringLiteral("Help")), [this] { push(make<HelpTOCController>()); }},
        {localizedText(QStringLiteral("Progresses")),
            [this] { push(make<RunningOperationsViewController>()); }},
    };
    const QString tutorial =
        KTLibrarySettings::sharedSettings().objectForKey(QStringLiteral("TutorialURL")).toString();
    if (!tutorial.isEmpty())
        m_rows << Row{localizedText(QStringLiteral("Information-Tutorial")),
            [tutorial] { KTUIWebViewController::openOutside(Url::fromString(tutorial)); }};
}

void InfoViewController::push(const std::shared_ptr<ViewController> &screen) {
    if (const auto navigation = navigationController())
        navigation->push(screen);
}

// The version has a card of its own.
int InfoViewController::numberOfSections(TableView *) {
    return 2;
}

int InfoViewController::numberOfRows(TableView *, int section) {
    return section == 0 ? 1 : int(m_rows.size()) - 1;
}

QVariant InfoViewController::elementForRow(TableView *, const IndexPath &path) {
    return path.section + path.row;
}

TableViewCell *InfoViewController::cellForRow(TableView *table, const IndexPath &path) {
    const Row &row = m_rows[path.section + path.row];
    auto *cell = table->dequeue<KTUIDetailTableViewCell>(QStringLiteral("Row"));
    cell->setValueEnabled(false);
    cell->setValueAlignment(Qt::AlignRight);
    cell->setName(row.title);
    cell->setAccessory(row.open ? TableViewCell::Accessory::Disclosure : TableViewCell::Accessory::None);
    if (row.open)
        cell->setType(KTUIDetailTableViewCell::Type::Plain);
    else
        cell->setString(Identity::version);
    return cell;
}

bool InfoViewController::shouldHighlightRow(TableView *, const IndexPath &path) {
    return bool(m_rows[path.section + path.row].open);
}

void InfoViewController::didSelectRow(TableView *table, const IndexPath &path) {
    table->deselectRow(path, true);
    m_rows[path.section + path.row].open();
}
