#pragma once

#include "InHouseLibrary/Accounts/KTACAccountLinker.h"

class BrowserSignIn;

/// Links accounts of cloud services: the user signs in and agrees in the browser.
class KTACAccountLinkerInBrowser : public KTACAccountLinker {
public:
    void presentLinkingControllerFromViewController(
        const std::shared_ptr<ViewController> &controller, const Completion &completion) override;
    /// Forgets the credential; other accounts of the service aren't touched.
    void unlinkAccountCompletion(const Completion &completion) override;
    bool resumeLinkingHandlingOpenURL(const Url &url) override;

protected:
    void linkingDidEnd() override;

private:
    std::shared_ptr<BrowserSignIn> m_signIn;
};
