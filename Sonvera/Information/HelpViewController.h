#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIWebViewController.h"

/// One page of the help. Its links lead to the others.
class HelpViewController : public KTUIWebViewController {
public:
    /// The page is a file among those of the help.
    void init(const QString &title, const QString &page);
};
