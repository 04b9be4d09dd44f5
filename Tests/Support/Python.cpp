#include "Tests/Support/Python.h"

#include <QProcess>

#include <gtest/gtest.h>

QByteArray runPython(const QByteArray &code, const QByteArray &input) {
    QProcess python;
    python.start(u"python3"_s, {u"-c"_s, QString::fromUtf8(code)});
    python.write(input);
    python.closeWriteChannel();
    EXPECT_TRUE(python.waitForFinished(60000));
    EXPECT_EQ(python.exitCode(), 0) << python.readAllStandardError().toStdString();
    return python.readAllStandardOutput();
}
