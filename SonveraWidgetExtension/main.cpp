#include "SonveraWidgetExtension/RecordWidget.h"

#include <QApplication>

int main(int argc, char **argv) {
    QApplication application(argc, argv);
    const QString identifier = QStringLiteral("com.vexmora.Sonvera2.RecordWidget");
    QApplication::setDesktopFileName(identifier);
    RecordWidget widget(Edition::of(identifier));
    widget.show();
    return QApplication::exec();
}
