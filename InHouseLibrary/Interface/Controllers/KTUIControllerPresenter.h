#pragma once

#include "Platform/Interface/ViewController.h"

/// What a view controller that coordinators show can say about itself.
class KTUICoordinatedController {
public:
    virtual ~KTUICoordinatedController() = default;
    /// What the coordinator hands to a controller that was made by identifier, before it is set up.
    virtual void KT_awakeWithContext(const QVariant &) {}
    /// Whether it is presented inside a navigation controller of its own.
    virtual bool KT_expectsNavigationController() const { return false; }
};

// What the library adds to view controllers. Main thread only.

/// Under this purpose the class registry knows screens by identifier.
inline const QString KTUIControllerPurpose = u"ViewController"_s;
/// Null for an unknown identifier.
std::shared_ptr<ViewController> KT_controllerWithIdentifier(
    const QString &identifier, const QVariant &context = {});

/// Presents it, or pushes it onto a presenter that is a navigation controller. The completion comes when it
/// stands; the dismissal once, when it has left, whoever ended it and however.
void KT_presentController(const std::shared_ptr<ViewController> &presenter,
    const std::shared_ptr<ViewController> &controller, std::function<void()> completion = {},
    std::function<void()> dismissal = {});
/// Ends it with all that it presents. On a navigation controller, what was pushed above it stays.
void KT_dismissController(
    const std::shared_ptr<ViewController> &presenter, const std::shared_ptr<ViewController> &controller);
