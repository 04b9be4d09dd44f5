#include "Platform/Interface/Printing.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Formats/RichTextFormat.h"

#include <QFileInfo>
#include <QImageReader>
#include <QPainter>
#include <QStringDecoder>
#include <QTextDocument>
#include <QTextEdit>
#include <QtPdf/QPdfDocument>
#include <QtPrintSupport/QPrinter>

namespace {

// Finer than the eye sees, and small enough for the memory.
constexpr int MostDotsPerInch = 300;

QString textOf(const QByteArray &data) {
    QStringDecoder decoder(QStringConverter::encodingForData(data).value_or(QStringConverter::Utf8));
    const QString text = decoder(data);
    return decoder.hasError() ? QString::fromLatin1(data) : text;
}

/// Pages of texts are laid out by themselves, so each text has the printer alone.
bool layOutText(QTextDocument &document, const QString &path, Error *error) {
    const QString suffix = QFileInfo(path).suffix().toLower();
    const QString file = suffix == QLatin1String("rtfd") ? path + u"/TXT.rtf"_s : path;
    Error reading;
    const QByteArray data = FileManager::defaultManager().contentsOfFile(file, &reading);
    if (reading) {
        if (error)
            *error = reading;
        return false;
    }
    if (suffix.startsWith(QLatin1String("htm"))) {
        document.setBaseUrl(QUrl::fromLocalFile(path));
        document.setHtml(textOf(data));
        return true;
    }
    const QString text =
        suffix.startsWith(QLatin1String("rtf")) ? textFromRichTextFormat(data) : textOf(data);
    document.setPlainText(text);
    return !text.isNull();
}

bool isText(const QString &path) {
    static const QStringList suffixes{"txt", "rtf", "rtfd", "htm", "html"};
    return suffixes.contains(QFileInfo(path).suffix().toLower());
}

/// Fitted into the page; never larger than 72 dots an inch would make it.
QRectF placeOnPage(const QSizeF &size, const QPrinter &printer) {
    const QRectF page(QPointF(), printer.pageRect(QPrinter::DevicePixel).size());
    const QSizeF own = size * (printer.resolution() / 72.0);
    const QSizeF fitted = own.width() > page.width() || own.height() > page.height()
                              ? own.scaled(page.size(), Qt::KeepAspectRatio)
                              : own;
    return {page.center() - QPointF(fitted.width() / 2, fitted.height() / 2), fitted};
}

QSize dotsFor(const QRectF &place, const QPrinter &printer) {
    const double scale = std::min(1.0, double(MostDotsPerInch) / printer.resolution());
    return (place.size() * scale).toSize().expandedTo({1, 1});
}

bool paintPdf(QPainter &painter, const QString &path, QPrinter &printer, bool &isFirstPage) {
    QPdfDocument document;
    if (document.load(path) != QPdfDocument::Error::None || document.pageCount() == 0)
        return false;
    for (int page = 0; page < document.pageCount(); ++page) {
        if (!std::exchange(isFirstPage, false) && !printer.newPage())
            return false;
        const QRectF place = placeOnPage(document.pagePointSize(page), printer);
        const QImage image = document.render(page, dotsFor(place, printer));
        if (image.isNull())
            return false;
        painter.fillRect(place, Qt::white);
        painter.drawImage(place, image);
    }
    return true;
}

bool paintPicture(QPainter &painter, const QString &path, QPrinter &printer, bool &isFirstPage) {
    QImageReader reader(path);
    reader.setAutoTransform(true);
    QImage image = reader.read();
    if (image.isNull() || (!std::exchange(isFirstPage, false) && !printer.newPage()))
        return false;
    const QRectF place = placeOnPage(image.size(), printer);
    const QSize dots = dotsFor(place, printer);
    if (image.width() > dots.width())
        image = image.scaled(dots, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    painter.drawImage(place, image);
    return true;
}

} // namespace

bool Printing::printFiles(const QStringList &paths, QPrinter &printer, Error *error) {
    const auto fail = [error](const QString &path) {
        if (error && !*error)
            *error = Error::cocoa(CocoaError::FileReadCorruptFile, path);
        return false;
    };
    if (paths.size() == 1 && isText(paths.first())) {
        QTextDocument document;
        if (!layOutText(document, paths.first(), error))
            return fail(paths.first());
        document.print(&printer);
        return printer.printerState() != QPrinter::Error;
    }
    QPainter painter;
    if (!painter.begin(&printer))
        return fail(paths.value(0));
    bool isFirstPage = true;
    for (const QString &path : paths) {
        const bool isPdf = QFileInfo(path).suffix().toLower() == QLatin1String("pdf");
        if (isPdf ? paintPdf(painter, path, printer, isFirstPage)
                  : paintPicture(painter, path, printer, isFirstPage))
            continue;
        printer.abort();
        return fail(path);
    }
    return painter.end();
}

bool Printing::printWidget(QWidget *widget, QPrinter &printer) {
    if (auto *text = qobject_cast<QTextEdit *>(widget)) {
        text->print(&printer);
        return printer.printerState() != QPrinter::Error;
    }
    QPainter painter;
    if (!painter.begin(&printer))
        return false;
    const QRectF place = placeOnPage(widget->size(), printer);
    painter.translate(place.topLeft());
    painter.scale(place.width() / widget->width(), place.height() / widget->height());
    widget->render(&painter);
    return painter.end();
}
