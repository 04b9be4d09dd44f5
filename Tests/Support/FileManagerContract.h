#pragma once

#include "InHouseLibrary/Storage/KTNSFileManager.h"

/// A store to be put through the contract, empty at first.
struct StoreUnderTest {
    /// Operations that the store refuses, with an error and without any effect.
    enum Refusal : unsigned {
        RefusesCopy = 1,
        RefusesMove = 2,
        RefusesAttributes = 4,
        RefusesFileSystem = 8,
        RefusesReplacing = 16,
        RefusesRemoving = 32,
        /// Takes files only, and data by way of them.
        RefusesData = 64,
        /// No refusal: what isn't there is listed as an empty folder.
        ListsMissingFolders = 128,
    };

    std::shared_ptr<KTNSFileManager> manager;
    Url root;
    unsigned refusals = 0;
    /// What the store must never touch: a file outside of it, by its path from the root.
    QString outsidePath = {};
};

/// Puts a store through all that KTNSFileManager promises. Each case gets a store of its own.
void expectFileManagerContract(const std::function<StoreUnderTest()> &makeStore);
