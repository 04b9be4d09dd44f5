#pragma once

#include <QVariantMap>

#include <memory>

class ViewController;

/// Shows what the maker's service has answered at the start: that there is a newer version, once for each, or
/// else its messages, one after another, each once that has an identifier. Main thread; they appear later.
void KT_presentMessageFromLoginDictionary(
    const QVariantMap &answer, const std::shared_ptr<ViewController> &usingViewController);
