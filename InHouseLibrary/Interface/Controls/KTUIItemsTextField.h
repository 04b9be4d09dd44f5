#pragma once

#include "InHouseLibrary/Interface/Controls/KTUIItemView.h"
#include "Platform/Interface/TextField.h"

#include <QVariant>

class KTUIItemsTextField;

/// Who watches over a field of items.
class KTUIItemsTextFieldDelegate : public TextFieldDelegate {
public:
    /// Items without a text aren't listed.
    virtual QString itemsTextFieldStringForItem(KTUIItemsTextField *, const QVariant &item) {
        return item.toString();
    }
    /// The lines of the field have become more or fewer. In a layout it grows by itself.
    virtual void itemsTextFieldShouldChangeHeight(KTUIItemsTextField *, int /*height*/) {}
    /// Whether the typed text becomes an item. `clearText` says whether it is cleared then; it is, if nothing
    /// else is said.
    virtual bool itemsTextFieldShouldAddItem(
        KTUIItemsTextField *, const QString & /*text*/, bool * /*clearText*/) {
        return true;
    }
    /// Comes also for a text that wasn't added.
    virtual void itemsTextFieldDidAddItem(KTUIItemsTextField *, const QString & /*text*/) {}
    /// Comes after each item that was added or removed alone.
    virtual void itemsTextFieldDidChangeItems(KTUIItemsTextField *) {}
};

/// A text field that collects several values. While it is edited, they stand as labels before the typed text,
/// in as many lines as they need; else they are one text, with commas between them.
class KTUIItemsTextField : public TextField {
public:
    explicit KTUIItemsTextField(QWidget *parent = nullptr);
    ~KTUIItemsTextField() override;
    void setDelegate(std::weak_ptr<KTUIItemsTextFieldDelegate> delegate);
    std::shared_ptr<KTUIItemsTextFieldDelegate> delegate() const { return m_owner.lock(); }

    /// Texts, unless the delegate knows the texts of others.
    const QVariantList &items() const { return m_items; }
    void setItems(const QVariantList &items);
    void addItem(const QVariant &item);
    /// The first that is equal.
    void removeItem(const QVariant &item);
    QString textForAllItems() const;

    /// Whether something is typed.
    bool hasText() const;
    /// As Return and a comma do.
    void addItemUsingCurrentText();

    // Null while the field isn't edited.
    KTUIItemView *viewForItem(const QVariant &item) const;
    KTUIItemView *viewForItemAtIndex(qsizetype index) const { return m_views.value(index); }
    /// The item view that the next deletion removes.
    KTUIItemView *selectedItemView() const { return m_selectedView; }
    void setSelectedItemView(KTUIItemView *view);
    void removeSelectedItem();

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    QRect textRect() const override;
    void keyPressEvent(QKeyEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    bool event(QEvent *event) override;

private:
    class Forwarder;
    void addView(qsizetype index);
    void removeItemAt(qsizetype index);
    void removeView(qsizetype index);
    void didChangeItems();
    void removeAllViews();
    void layOutItems();
    void addItemsBeforeCommas();
    void didBeginEditing();
    void didEndEditing();
    QString textFor(const QVariant &item) const;

    std::weak_ptr<KTUIItemsTextFieldDelegate> m_owner;
    std::shared_ptr<Forwarder> m_forwarder;
    QVariantList m_items;
    QList<KTUIItemView *> m_views;
    KTUIItemView *m_selectedView = nullptr;
    // Where the typed text begins; from the side where reading begins.
    QPoint m_textOrigin;
    int m_lineCount = 1;
};
