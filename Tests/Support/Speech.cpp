#include "Tests/Support/Speech.h"

#include "Tests/Support/TestFiles.h"

#include <cstdlib>

#include <gtest/gtest.h>

void writeSpeechModel(const QString &path) {
    // QProcess forks in a way that the thread sanitizer refuses.
    const QString command = u"python3 '%1' '%2'"_s.arg(sourceFile("Tests/Support/tiny-model.py"), path);
    ASSERT_EQ(std::system(qPrintable(command)), 0);
}
