/*
 * Shows one bundled help page, turning its bare name, without folder or extension, into the URL of
 * an HTML file.
 */
#include "Sonvera/Information/HelpViewController.h"

#include "Platform/Settings/Bundle.h"

void HelpViewController::init(const QString &title, const QString &page) {
    KTUIWebViewController::init();
    setTitle(title);
    setShowsDone(true);
    setShowsToolbar(true);
    loadURL(Url::fromFilePath(Bundle::mainBundle()->pathForResource(u"Help/"_s + page, u"html"_s), false));
}
