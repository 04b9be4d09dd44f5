#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"

#include <QJsonDocument>
#include <QJsonObject>

#include <cstdio>
#include <ctime>

namespace {

/// Of the processor, since other programs run too.
template <typename Call>
double milliseconds(const Call &call) {
    const std::clock_t start = std::clock();
    call();
    return double(std::clock() - start) * 1000 / CLOCKS_PER_SEC;
}

} // namespace

// A picture inside a bookmark: the time for each megabyte must not grow with the picture. Qt's own JSON does
// the same for comparison.
int main() {
    for (const int megabytes : {5, 10, 20, 40}) {
        QByteArray picture(megabytes << 20, Qt::Uninitialized);
        quint32 state = 1;
        for (char &byte : picture)
            byte = char((state = state * 1664525 + 1013904223) >> 24);
        const QString key = u"imageData"_s;

        QString text;
        QVariant value;
        const double writing = milliseconds([&] {
            text = KTNSJSON::JSONForObject(QVariantMap{{key, picture}});
        });
        const double reading = milliseconds([&] { value = KTNSJSON::objectWithJSONString(text); });
        const bool isSame = value.toMap().value(key).toByteArray() == picture;

        QByteArray known;
        QByteArray back;
        const double knownWriting = milliseconds([&] {
            known = QJsonDocument(QJsonObject{{key, QString::fromLatin1(picture.toBase64())}}).toJson();
        });
        const double knownReading = milliseconds([&] {
            back = QByteArray::fromBase64(
                QJsonDocument::fromJson(known).object().value(key).toString().toLatin1());
        });
        std::printf("%2d MB: write %.1f ms/MB (%.2f of QJsonDocument), read %.1f ms/MB (%.2f)%s\n", megabytes,
            writing / megabytes, writing / knownWriting, reading / megabytes, reading / knownReading,
            isSame && back == picture ? "" : "  NOT THE SAME");
    }
}
