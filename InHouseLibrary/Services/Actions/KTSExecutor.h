#pragma once

#include "Platform/Kernel/Url.h"

#include <QVariant>

#include <memory>
#include <optional>

class ViewController;

/// What a run of action URLs may need.
struct KTSExecutorContext {
    /// Where alerts appear: above the window's other screens when it has gone.
    std::weak_ptr<ViewController> viewController;
};

/// Runs actions that come as URLs: kts://host/version/command?name=value&name=value
///
/// The host, and what stands between version and command, mean nothing. Other URLs are opened as the user
/// would open them. Lists may hold anything; only texts count.
class KTSExecutor {
public:
    /// Whether there is such a command, in whatever version.
    static bool isActionURL(const Url &url);

    // These wait for all that the URLs do: not for the main thread.
    /// Nothing for an URL that is none of an action.
    static std::optional<QVariantList> performActionInURL(
        const Url &url, const KTSExecutorContext &withContext);
    /// One after another, whatever each answers.
    static QList<QVariantList> performActionsInURLs(
        const QVariant &urls, const KTSExecutorContext &withContext);
    /// Whether all answer yes; they have all run then.
    static bool performActionsInURLsSummaryValue(const QVariant &urls, const KTSExecutorContext &withContext);

    /// Returns at once. Lists run in the order in which they were given.
    static void performActionsInURLsDiscardValue(const QVariant &urls, const KTSExecutorContext &withContext);
};
