/*
 * Fills the inherited list of values with the names of font families and has each name drawn in
 * its own family, by supplying a cell of its own and giving it the font after the base class has
 * filled it.
 */
#include "InHouseLibrary/Interface/Lists/KTUIFontSelectorViewController.h"

#include "Platform/Interface/Drawing.h"

#include <QFontDatabase>
#include <QStyle>

using Selector = KTUIFontSelectorViewController;

namespace {
constexpr int TextSize = 16;

class FontCell : public TableViewCell {
public:
    /// Without one of that name, the text keeps the interface's font.
    void setFamily(const QString &family) {
        // Starting again from the interface's font drops the family that a reused cell had before.
        m_font = Theme::font(TextSize);
        if (QFontDatabase::hasFamily(family))
            m_font.setFamilies({family});
        update();
    }

protected:
    void paintContent(QPainter &painter, const QRect &content) override {
        drawText(painter, content, text(), m_font, textColor(),
            QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft) | Qt::AlignVCenter);
    }

private:
    QFont m_font;
};
} // namespace

void Selector::showAllFonts() {
    QStringList families = QFontDatabase::families();
    families.sort(Qt::CaseInsensitive);
    setValues(QVariantList(families.begin(), families.end()));
}

void Selector::showCommonFonts() {
    setValues({u"American Typewriter"_s, u"Courier"_s, u"Georgia"_s, u"Helvetica"_s, u"Heiti TC"_s,
        u"Marker Felt"_s, u"Times New Roman"_s, u"Trebuchet MS"_s});
}

TableViewCell *Selector::dequeueCell(TableView *table) {
    return table->dequeue<FontCell>(u"FontCell"_s);
}

TableViewCell *Selector::cellForRow(TableView *table, const IndexPath &path) {
    auto *cell = KTUIValueSelectorController::cellForRow(table, path);
    // Cells of another kind stay as the base class made them. Values may begin further down: with
    // the first one in row 1, row 3 shows value 2.
    if (auto *fontCell = dynamic_cast<FontCell *>(cell))
        fontCell->setFamily(values().value(path.row - currentRowOfFirstValue()).toString());
    return cell;
}
