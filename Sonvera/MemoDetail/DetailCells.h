#pragma once

#include "Platform/Interface/TableViewCell.h"

/// The memo's title, on up to two lines.
class TitleCell : public TableViewCell {
public:
    int heightForWidth(int width) const override;

protected:
    void paintContent(QPainter &painter, const QRect &content) override;
};

/// A name, and tags as chips behind it.
class TagsCell : public TableViewCell {
public:
    void setTags(const QStringList &tags);

protected:
    void paintContent(QPainter &painter, const QRect &content) override;

private:
    QStringList m_tags;
};

/// Short facts side by side, each below its name.
class FiguresCell : public TableViewCell {
public:
    struct Figure {
        QString name, value;
    };
    void setFigures(const QList<Figure> &figures);
    int heightForWidth(int) const override;

protected:
    void paintContent(QPainter &painter, const QRect &content) override;

private:
    QList<Figure> m_figures;
};

/// What the longest of a memo's names needs, so that all values begin at one place.
int detailNameWidth();
