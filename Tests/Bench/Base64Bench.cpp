// Base64 of 256 MB, against the command `base64` doing the same. In pieces, as the command works, so that the
// system's handing out of fresh memory isn't measured.
#include "InHouseLibrary/Foundation/Values/KTNSBase64.h"

#include <QElapsedTimer>
#include <QProcess>
#include <QRandomGenerator>
#include <QTemporaryDir>

#include <cstdio>

namespace {
// Time on the clock, not of the processor, so it also covers waiting for a command.
double seconds(auto work) {
    QElapsedTimer timer;
    timer.start();
    work();
    return double(timer.nsecsElapsed()) / 1e9;
}

void run(const QString &command) {
    QProcess::execute(u"/bin/sh"_s, {u"-c"_s, command});
}
} // namespace

int main() {
    QByteArray data(256 << 20, Qt::Uninitialized);
    // The fixed seed gives the same bytes in each run.
    QRandomGenerator(1).fillRange(reinterpret_cast<quint32 *>(data.data()), data.size() / 4);
    // Held in memory, so that no disk is measured.
    const QTemporaryDir folder(u"/dev/shm/XXXXXX"_s);
    const QString plain = folder.filePath(u"plain"_s), coded = folder.filePath(u"coded"_s);
    QFile file(plain);
    if (!file.open(QFile::WriteOnly) || file.write(data) != data.size())
        return 1;
    file.close();
    // Prepared before any timing; -w0 keeps line breaks out of the text.
    run(u"base64 -w0 %1 > %2"_s.arg(plain, coded));

    // 98,304 bytes divide by 3, so a full piece becomes 131,072 characters without padding. The
    // last piece, of 65,536 bytes, is padded.
    const qsizetype piece = 96 << 10;
    double encoding = 0, decoding = 0;
    bool isSame = true;
    for (qsizetype start = 0; start < data.size(); start += piece) {
        // Copying the piece and comparing the result stay outside the timed blocks.
        const QByteArray part = data.mid(start, piece);
        QString text;
        QByteArray back;
        encoding += seconds([&] { text = KTNSBase64::encode(part); });
        decoding += seconds([&] { back = KTNSBase64::decode(text); });
        isSame &= back == part;
    }
    const double encodingTool = seconds([&] { run(u"base64 -w0 %1 > /dev/null"_s.arg(plain)); });
    const double decodingTool = seconds([&] { run(u"base64 -d %1 > /dev/null"_s.arg(coded)); });
    // A ratio below 1 means that KTNSBase64 was faster than the command, whose time includes
    // starting a shell.
    std::printf(
        "encode %.2f s, base64 %.2f s, ratio %.2f\n", encoding, encodingTool, encoding / encodingTool);
    std::printf(
        "decode %.2f s, base64 %.2f s, ratio %.2f\n", decoding, decodingTool, decoding / decodingTool);
    // Only a wrong round trip fails the run, not a slow one.
    return isSame ? 0 : 1;
}
