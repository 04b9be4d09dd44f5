/*
 * Runs the registered commands that URLs name and gathers their answers. performActionInURL splits
 * one URL and calls its command; performActionsInURLs does so for each text in a list and opens
 * what is no action. The summary and the discarding call both build on that list run.
 */
#include "InHouseLibrary/Services/Actions/KTSExecutor.h"

#include "InHouseLibrary/Foundation/Application/ApplicationExtensions.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Services/Actions/KTSCommandRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Values.h"

#include <algorithm>

namespace {
const QString actionScheme = u"kts"_s;
/// The latest that the commands know.
const QString languageVersion = u"1.0"_s;

/// "/", version and command, at least.
constexpr qsizetype FewestComponents = 3;

bool isYes(const QVariant &value) {
    if (!isText(value))
        return value.toBool();
    const QString text = value.toString().trimmed();
    // Text that is no number gives 0 and goes on to the words: "0.5" and "Yes" are yes, "0" and
    // "no" are not.
    return text.toDouble() != 0 || text.compare(u"yes", Qt::CaseInsensitive) == 0 ||
           text.compare(u"true", Qt::CaseInsensitive) == 0;
}
} // namespace

bool KTSExecutor::isActionURL(const Url &url) {
    const QStringList components = url.pathComponents();
    return url.scheme() == actionScheme && components.size() >= FewestComponents &&
           KTSCommandRegistry::sharedRegistry().commandWithName(components.last());
}

std::optional<QVariantList> KTSExecutor::performActionInURL(
    const Url &url, const KTSExecutorContext &withContext) {
    // No value makes performActionsInURLs open the URL. An action that fails answers false
    // instead, and isn't opened.
    if (url.scheme() != actionScheme)
        return {};
    const QStringList components = url.pathComponents();
    // The size comes first, as components[1] must exist: "/", "1.0" and "gud" make three, with the
    // version second.
    if (components.size() < FewestComponents || numericCompare(components[1], languageVersion) > 0)
        return QVariantList{false};
    const KTSCommand command = KTSCommandRegistry::sharedRegistry().commandWithName(components.last());
    if (!command)
        return QVariantList{false};
    try {
        return command({components.last(), KT_parameterDictionary(url.encodedQuery()), withContext});
    } catch (const std::exception &) {
        return QVariantList{false};
    }
}

QList<QVariantList> KTSExecutor::performActionsInURLs(
    const QVariant &urls, const KTSExecutorContext &withContext) {
    QList<QVariantList> results;
    if (!isList(urls))
        return results;
    for (const QVariant &text : urls.toList()) {
        if (!isText(text))
            continue;
        const Url url = Url::fromString(text.toString());
        auto result = performActionInURL(url, withContext);
        if (!result) {
            if (url)
                KT_openURL(url);
            result = QVariantList{!url.isNull()};
        }
        results << *result;
    }
    return results;
}

bool KTSExecutor::performActionsInURLsSummaryValue(
    const QVariant &urls, const KTSExecutorContext &withContext) {
    const auto results = performActionsInURLs(urls, withContext);
    // True without results, so a list that holds no text counts as yes. A command that answers
    // with an empty list counts as no.
    return std::ranges::all_of(results,
        [](const QVariantList &result) { return !result.isEmpty() && std::ranges::all_of(result, isYes); });
}

void KTSExecutor::performActionsInURLsDiscardValue(
    const QVariant &urls, const KTSExecutorContext &withContext) {
    static const auto queue = DispatchQueue::serial(u"Actions"_s);
    // The context holds a weak pointer, so a run that waits here doesn't keep the screen alive.
    queue->async([urls, withContext] { performActionsInURLs(urls, withContext); });
}
