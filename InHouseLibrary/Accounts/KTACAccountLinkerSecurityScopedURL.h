#pragma once

#include "InHouseLibrary/Accounts/KTACAccountLinker.h"

#include <QPointer>

class QFileDialog;

/// Lets the user pick a folder, in the desktop's dialog.
class KTACAccountLinkerSecurityScopedURL : public KTACAccountLinker {
public:
    void presentLinkingControllerFromViewController(
        const std::shared_ptr<ViewController> &controller, const Completion &completion) override;
    void unlinkAccountCompletion(const Completion &completion) override;

    /// Makes the account one for the folder. False, with the error, when there is none.
    bool linkToFolder(const Url &folder, Error *error = nullptr) const;

protected:
    void linkingDidEnd() override;

private:
    QPointer<QFileDialog> m_dialog;
};
