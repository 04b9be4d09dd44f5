/*
 * Runs the record widget as a program of its own, whose identifier names its desktop file and also
 * picks the edition.
 */
#include "SonveraWidgetExtension/RecordWidget.h"

#include <QApplication>

using namespace Qt::StringLiterals;

int main(int argc, char **argv) {
    QApplication application(argc, argv);
    const QString identifier = u"com.vexmora.Sonvera2.RecordWidget"_s;
    QApplication::setDesktopFileName(identifier);
    RecordWidget widget(Edition::of(identifier));
    widget.show();
    return QApplication::exec();
}
