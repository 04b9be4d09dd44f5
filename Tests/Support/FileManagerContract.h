#pragma once

#include "InHouseLibrary/Storage/KTNSFileManager.h"

/// A store to be put through the contract, empty at first.
struct StoreUnderTest {
    /// What the store refuses, with an error and without any effect, and what it does in a way of its own.
    enum Habit : unsigned {
        RefusesCopy = 1,
        RefusesMove = 2,
        RefusesAttributes = 4,
        RefusesFileSystem = 8,
        RefusesReplacing = 16,
        RefusesRemoving = 32,
        /// Takes files only, and data by way of them.
        RefusesData = 64,
        /// What isn't there is listed as an empty folder.
        ListsMissingFolders = 128,
        /// Makes missing parents unasked.
        MakesParents = 256,
        /// Gives a new file another name where its own is taken.
        FindsFreeNames = 512,
        /// Refuses names that hold a line break or fill all 255 bytes.
        RefusesOddNames = 1024,
        /// Keeps only files at its root, and is spared the cases that need more.
        HasNoFolders = 2048,
    };

    std::shared_ptr<KTNSFileManager> manager;
    Url root;
    unsigned habits = 0;
    /// What the store must never touch: a file outside of it, by its path from the root. Empty where the
    /// service at the other end sees to that.
    QString outsidePath = {};
    /// How many items the service lists at a time.
    int pageSize = 1000;
};

/// Puts a store through all that KTNSFileManager promises. Each case gets a store of its own.
void expectFileManagerContract(const std::function<StoreUnderTest()> &makeStore);
