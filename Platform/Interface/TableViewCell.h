#pragma once

#include "Platform/Interface/Control.h"
#include "Platform/Interface/IndexPath.h"
#include "Platform/Interface/Theme.h"

#include <QPointer>
#include <QVariant>
#include <QWidget>

#include <optional>

class Button;
class TableView;

enum class EditingStyle { None, Delete, Insert };

/// One row of a table. Shows a text, a second line, an icon and an accessory by itself; subclasses put
/// widgets into it or paint.
///
/// Cells with a reuse identifier come from TableView::dequeue() and serve other rows later; one without is
/// kept by its source, which returns the same object each time. Every cell belongs to the table that showed
/// it.
class TableViewCell : public QWidget, public ControlContainer {
public:
    enum class Accessory {
        None,
        Disclosure, ///< A chevron: the row opens something.
        Detail,     ///< An information button of its own.
        Checkmark,
    };

    explicit TableViewCell(QWidget *parent = nullptr);
    ~TableViewCell() override;

    const QString &reuseIdentifier() const { return m_identifier; }
    /// Null while it isn't in a table.
    TableView *tableView() const;
    /// Where it is shown now; none while it isn't.
    IndexPath indexPath() const { return m_path; }

    const QString &text() const { return m_text; }
    void setText(const QString &text);
    const QString &detailText() const { return m_detailText; }
    void setDetailText(const QString &text);
    void setTextColor(Theme::Color color);
    void setTextStyle(Theme::TextStyle style);
    void setTextAlignment(Qt::Alignment alignment);
    /// Left of the text, where other rows have their check marks.
    void setIcon(const QString &icon, Theme::Color color = Theme::Color::Label);
    /// By steps of 15 pixels.
    void setIndentationLevel(int level);

    Accessory accessory() const { return m_accessory; }
    void setAccessory(Accessory accessory);
    /// The accessory shown while the table is being edited.
    void setEditingAccessory(Accessory accessory);
    /// In place of the accessory; the cell owns it.
    void setAccessoryView(QWidget *view);
    QWidget *accessoryView() const { return m_accessoryView; }

    /// What a screen reader takes the row for: a button when a press on it does something at once.
    QAccessible::Role accessibleRole() const { return m_accessibleRole; }
    void setAccessibleRole(QAccessible::Role role) { m_accessibleRole = role; }
    /// Whether a screen reader says that nothing can be done here.
    virtual bool isAccessibleDisabled() const { return m_textColor == Theme::Color::TertiaryLabel; }

    /// What this row is for at the moment, the memo that plays for example: accent edge and title.
    bool isMarked() const { return m_isMarked; }
    void setMarked(bool isMarked);
    /// The row of a recording memo.
    void setRed(bool isRed);
    /// The row that is being worked on: filled with the accent.
    bool isFilled() const { return m_isFilled; }
    void setFilled(bool isFilled);
    /// No card or ground of its own.
    void setGroundHidden(bool isHidden);
    /// How far it reaches beyond its row: a control that fills the row has its ring there.
    void setOverhang(const QMargins &overhang) { m_overhang = overhang; }
    /// A cell that is being edited (a picker open for it, say) is neither reused nor taken away. One with the
    /// focus or a running drag inside isn't either, without asking.
    bool isKept() const { return m_isKept; }
    void setKept(bool isKept);

    // Set by the table.
    bool isSelected() const { return m_isSelected; }
    bool isHighlighted() const { return m_isHighlighted; }
    bool isEditing() const { return m_isEditing; }
    virtual void setSelected(bool isSelected, bool animated);
    virtual void setHighlighted(bool isHighlighted);
    virtual void setEditing(bool isEditing, bool animated);
    /// Called before the cell serves another row: forget what was shown.
    virtual void prepareForReuse();
    /// The row was tapped at a place inside it, or the keyboard or a screen reader chose it, at none. Answers
    /// whether the cell has done something of its own; otherwise the row is selected.
    virtual bool activate(const std::optional<QPoint> & /*place*/) { return false; }

    void controlWasPressed() override;
    void controlWasReleased() override;
    /// Where subclasses put their widgets: what the accessory and the controls of editing leave free.
    QRect contentRect() const;
    /// How high the row should be at a width, for delegates that ask the cell.
    int heightForWidth(int width) const override;

protected:
    /// Places the subclass's widgets; called whenever contentRect() may be another.
    virtual void layoutContent(const QRect &) {}
    /// Paints what lies on the ground: text, second line and icon.
    virtual void paintContent(QPainter &painter, const QRect &content);
    /// Text that the row's colour decides.
    QColor textColor() const;
    Accessory shownAccessory() const { return m_isEditing ? m_editingAccessory : m_accessory; }

    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    bool event(QEvent *event) override;

private:
    friend class TableGestures;
    friend class TableView;
    friend class TableCellAccessible;
    void layOut();
    bool showsCheck() const;
    int leadingWidth() const;
    int trailingWidth() const;
    QRect gripRect() const;
    void paintGround(QPainter &painter) const;
    void paintControls(QPainter &painter) const;

    QString m_identifier, m_text, m_detailText, m_icon;
    QVariant m_element;
    IndexPath m_path, m_formerPath;
    QPointer<TableView> m_table;
    Theme::Color m_textColor = Theme::Color::Label, m_iconColor = Theme::Color::Label;
    Theme::TextStyle m_textStyle = Theme::TextStyle::Value;
    Qt::Alignment m_alignment = Qt::AlignLeft;
    Accessory m_accessory = Accessory::None, m_editingAccessory = Accessory::None;
    QWidget *m_accessoryView = nullptr;
    Button *m_detailButton = nullptr, *m_editButton = nullptr;
    QAccessible::Role m_accessibleRole = QAccessible::ListItem;
    EditingStyle m_editingStyle = EditingStyle::None;
    int m_indentation = 0;
    QMargins m_overhang;
    bool m_isMarked = false, m_isRed = false, m_isFilled = false, m_isGroundHidden = false, m_isKept = false;
    bool m_isSelected = false, m_isHighlighted = false, m_isEditing = false, m_isCurrent = false;
    bool m_isFirst = false, m_isLast = false, m_canMove = false, m_needsReload = false, m_indents = true;
};
