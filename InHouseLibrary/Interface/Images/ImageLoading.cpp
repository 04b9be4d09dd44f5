/*
 * Reads animated GIF files into frames with delays, and finds a picture by name for a delegate.
 * For a GIF the same bytes are used twice: gifDelays walks the blocks for the delays, Qt's reader
 * decodes the frames, and the two are joined by index. The search by name tries the library and
 * then a cached file before the call returns; otherwise a background task downloads and decodes,
 * and the answer is posted to the main loop.
 */
#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"
#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLDownload.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"

#include <QBuffer>
#include <QFile>
#include <QFileInfo>
#include <QImageReader>

using Utilities = KTUIImageUtilities;

namespace {
constexpr int LargestPictureMegabytes = 512;

/// The delay of each frame in hundredths of a second. Qt's reader makes short ones longer.
QList<int> gifDelays(QByteArrayView data) {
    QList<int> delays;
    const auto at = [data](qsizetype place) { return place < data.size() ? quint8(data[place]) : 0; };
    const auto colorTable = [](int flags) { return flags & 0x80 ? 3 * (2 << (flags & 7)) : 0; };
    // The header and screen description take 13 bytes, then comes a colour table if the flags at
    // 10 announce one: flags of 0x81 give 3 * (2 << 1) = 12 bytes.
    qsizetype place = 13 + colorTable(at(10));
    const auto skipBlocks = [&] {
        // Each block begins with its length and a zero ends the chain. Past the end at() gives
        // zero, so data that is cut off ends the loop too.
        while (const int length = at(place))
            place += length + 1;
        ++place;
    };
    for (int delay = 0; place < data.size();) {
        const int kind = at(place);
        if (kind == 0x21) {
            if (at(place + 1) == 0xf9)
                delay = at(place + 4) | at(place + 5) << 8;
            place += 2;
        } else if (kind == 0x2c) {
            // A delay counts for the next frame alone, so it is reset; a frame without its own
            // gets 0.
            delays << std::exchange(delay, 0);
            place += 11 + colorTable(at(place + 9));
        } else {
            break;
        }
        skipBlocks();
    }
    return delays;
}
} // namespace

void Utilities::allowLargePictures() {
    QImageReader::setAllocationLimit(LargestPictureMegabytes);
}

AnimatedImage Utilities::animatedImageWithContentsOfGIFURL(const Url &url) {
    AnimatedImage result;
    QFile file(url.path());
    if (!file.open(QFile::ReadOnly))
        return result;
    QByteArray data = file.readAll();
    const QList<int> delays = gifDelays(data);
    QBuffer buffer(&data);
    QImageReader reader(&buffer);
    qint64 room = qint64(LargestPictureMegabytes) << 20;
    for (QImage image; reader.canRead() && reader.read(&image);) {
        room -= image.sizeInBytes();
        // The budget is for all frames together, but the first is kept even if it alone exceeds
        // it.
        if (room < 0 && !result.frames.isEmpty()) {
            result.frames.resize(1);
            return result;
        }
        result.frames.append({image, delays.value(result.frames.size()) / 100.0});
    }
    // Without any delays each has a moment; else what has none isn't seen.
    if (result.duration() <= 0) {
        for (auto &frame : result.frames)
            frame.seconds = 0.01;
    }
    // Had all delays been zero, each frame would have a moment by now, so this can't empty a list
    // that had frames.
    result.frames.removeIf([](const AnimatedImage::Frame &frame) { return frame.seconds <= 0; });
    return result;
}

void Utilities::loadImageFile(const QString &name, const std::weak_ptr<KTUILoadImageDelegate> &delegate) {
    const auto tell = [delegate, name](const QImage *image) {
        if (const auto listener = delegate.lock())
            image ? listener->imageDidLoad(name, *image) : listener->failedToLoadImageNamed(name);
    };
    if (name.isEmpty())
        return tell(nullptr);
    QImage image = KTLibraryBundle::KT_imageNamed(name);
    if (image.isNull())
        image.load(Containers::temporary() + u"/KTWebCache/"_s + QFileInfo(name).fileName());
    if (!image.isNull())
        return tell(&image);
    DispatchQueue::global()->async([name, tell] {
        HttpRequest request;
        request.url = Url::fromString(name);
        request.timeoutSeconds = 10;
        request.cachePolicy = HttpRequest::CachePolicy::ReturnCachedElseLoad;
        const QByteArray data = KTNSURLDownload::getSynchronousDataForRequest(request);
        // The capture decodes the picture here, on the background thread; only the telling runs in
        // the main loop.
        MainLoop::shared().post(
            [tell, data, image = QImage::fromData(data)] { tell(data.isEmpty() ? nullptr : &image); });
    });
}
