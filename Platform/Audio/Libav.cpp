#include "Platform/Audio/Libav.h"

#include "Platform/Audio/AudioLibraries.h"

#include <algorithm>
#include <dlfcn.h>

namespace {
void *load(const char *name) {
    void *library = dlopen(name, RTLD_LAZY);
    if (!library)
        qFatal("%s", dlerror());
    return library;
}
} // namespace

void *libavFunction(const char *name) {
    // Brings the others along.
    static void *const library = load("libavformat.so." AV_STRINGIFY(LIBAVFORMAT_VERSION_MAJOR));
    return dlsym(library, name);
}

void *libavFilterFunction(const char *name) {
    static void *const library = load("libavfilter.so." AV_STRINGIFY(LIBAVFILTER_VERSION_MAJOR));
    return dlsym(library, name);
}

void loadAudioLibraries() {
    libavFunction("avformat_version");
    libavFilterFunction("avfilter_version");
}

void prepareLibav() {
    // The list of packets of 100 hours.
    constexpr size_t LargestBlock = 1 << 29;
    static const bool isPrepared = (av_log_set_level(AV_LOG_QUIET), av_max_alloc(LargestBlock), true);
    Q_UNUSED(isPrepared);
}

Error libavError(int number, const QString &path, bool writing) {
    char text[AV_ERROR_MAX_STRING_SIZE] = {};
    av_strerror(number, text, sizeof text);
    switch (number) {
    case AVERROR_INVALIDDATA:
    case AVERROR_EOF:
    case AVERROR_DECODER_NOT_FOUND:
    case AVERROR_DEMUXER_NOT_FOUND:
    case AVERROR_PATCHWELCOME:
        return Error::cocoa(writing ? CocoaError::FileWriteUnknown : CocoaError::FileReadCorruptFile, path);
    case AVERROR_ENCODER_NOT_FOUND:
    case AVERROR_MUXER_NOT_FOUND:
        return Error::cocoa(CocoaError::FeatureUnsupported, path);
    }
    // Its own codes are four letters, far from the numbers of errno.
    if (number > -4096)
        return Error::fromErrno(AVUNERROR(number), path, writing);
    return Error::cocoa(writing ? CocoaError::FileWriteUnknown : CocoaError::FileReadUnknown, path)
        .withUserInfo(u"NSDebugDescription"_s, QString::fromUtf8(text));
}

void setExtraData(AVCodecParameters &codec, const QByteArray &bytes) {
    av_freep(&codec.extradata);
    codec.extradata = static_cast<uint8_t *>(av_mallocz(size_t(bytes.size()) + AV_INPUT_BUFFER_PADDING_SIZE));
    codec.extradata_size = int(bytes.size());
    std::copy(bytes.begin(), bytes.end(), codec.extradata);
}

LibavFile::LibavFile(DiskFile &file)
    : m_file(file) {
    prepareLibav();
    constexpr int BufferSize = 32768;
    auto buffer = static_cast<uint8_t *>(av_malloc(BufferSize));
    m_context = avio_alloc_context(buffer, BufferSize, 0, this, read, nullptr, seek);
}

LibavFile::~LibavFile() {
    av_freep(&m_context->buffer);
    avio_context_free(&m_context);
}

Error LibavFile::error(int number) const {
    return m_error ? m_error : libavError(number, m_file.path());
}

int LibavFile::read(void *self, uint8_t *bytes, int size) {
    auto &file = *static_cast<LibavFile *>(self);
    const auto length = file.m_file.size(&file.m_error);
    if (!length)
        return AVERROR(EIO);
    const qint64 rest = std::min(qint64(*length), file.m_end) - file.m_position;
    if (rest <= 0)
        return AVERROR_EOF;
    size = int(std::min<qint64>(size, rest));
    if (!file.m_file.readAt(quint64(file.m_position), bytes, size_t(size), &file.m_error))
        return AVERROR(EIO);
    file.m_position += size;
    return size;
}

int64_t LibavFile::seek(void *self, int64_t offset, int whence) {
    auto &file = *static_cast<LibavFile *>(self);
    const auto length = file.m_file.size(&file.m_error);
    if (!length)
        return AVERROR(EIO);
    switch (whence & ~AVSEEK_FORCE) {
    case AVSEEK_SIZE:
        return int64_t(*length);
    case SEEK_CUR:
        offset += file.m_position;
        break;
    case SEEK_END:
        offset += int64_t(*length);
        break;
    }
    return offset < 0 ? AVERROR(EINVAL) : file.m_position = offset;
}
