#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIProgressInfoViewController.h"
#include "Platform/Kernel/MainLoop.h"

/// What the program is doing, and what has ended since the screen came up.
class RunningOperationsViewController : public KTUIProgressInfoViewController {
public:
    void init();

private:
    void update();

    QList<KTNSProgress::Pointer> m_shown;
    Observation m_observation;
    Timer m_update;
};
