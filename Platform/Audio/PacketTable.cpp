#include "Platform/Audio/PacketTable.h"

#include "Platform/Audio/MovieOutline.h"
#include "Platform/Audio/PackedTags.h"
#include "Platform/Audio/PacketDecoder.h"
#include "Platform/Audio/Riff.h"
#include "Platform/Files/FileReading.h"

#include <QtEndian>

#include <algorithm>
#include <cstring>
#include <utility>

namespace {
constexpr qint64 PcmFramesInPacket = 4096;

/// Damaged headers may claim anything.
bool isPlausible(AudioFormat format) {
    constexpr int MostChannels = 256, HighestRate = 1 << 20;
    return format.isValid() && format.channels <= MostChannels && format.sampleRate <= HighestRate;
}

bool isPcm(AVCodecID codec) {
    return codec >= AV_CODEC_ID_PCM_S16LE && codec < AV_CODEC_ID_ADPCM_IMA_QT;
}

quint32 formatIDOf(AVCodecID codec) {
    switch (codec) {
    case AV_CODEC_ID_AAC:
        return AudioFileFormat::Aac;
    case AV_CODEC_ID_MP3:
        return AudioFileFormat::Mp3;
    case AV_CODEC_ID_ALAC:
        return fourCharCode("alac");
    default:
        return isPcm(codec) ? AudioFileFormat::LinearPcm : quint32(codec);
    }
}

int prerollOf(AVCodecID codec) {
    switch (codec) {
    case AV_CODEC_ID_AAC:
        return 1;
    case AV_CODEC_ID_MP3:
    case AV_CODEC_ID_MP2:
        // A frame borrows bits from up to 511 bytes before it, which small frames spread widely.
        return 32;
    case AV_CODEC_ID_ALAC:
    case AV_CODEC_ID_FLAC:
        return 0;
    default:
        return isPcm(codec) ? 0 : 4;
    }
}

/// The packets of a stream, in the stream's own unit of time. What lies outside start…end isn't part of the
/// sound.
struct Listing {
    std::vector<PacketTable::Entry> entries;
    qint64 start = 0, end = 0;
    /// From the start on.
    qint64 silence = 0;
    /// Some containers don't tell how long the last packet is.
    bool isLastOpen = false;
};

/// Samples at the start or the end of a packet that the container says are no part of the sound.
qint64 skipped(const AVPacket &packet, bool atEnd) {
    size_t size = 0;
    const uint8_t *data = av_packet_get_side_data(&packet, AV_PKT_DATA_SKIP_SAMPLES, &size);
    return data && size >= 8 ? qFromLittleEndian<quint32>(data + (atEnd ? 4 : 0)) : 0;
}

/// From the container's own list. `packet` is the first one.
Listing listed(AVStream *stream, const AVPacket &packet, AVRational sample) {
    Listing listing;
    const int count = avformat_index_get_entries_count(stream);
    listing.entries.reserve(size_t(count));
    for (int index = 0; index < count; ++index) {
        const AVIndexEntry &entry = *avformat_index_get_entry(stream, index);
        listing.entries.push_back({entry.pos, entry.size, 0, entry.timestamp});
    }
    if (!count)
        return listing;
    listing.start =
        listing.entries.front().firstFrame + av_rescale_q(skipped(packet, false), sample, stream->time_base);
    listing.end = listing.start + std::max<qint64>(stream->duration, 0);
    return listing;
}

/// What is heard of the packets in `all` when they are played as a movie's edits say. Nothing when those ask
/// for an absurd number of them.
std::optional<Listing> edited(
    const Listing &all, const std::vector<MovieEdit> &edits, qint64 preroll, qint64 longestSilence) {
    using Entry = PacketTable::Entry;
    const std::vector<Entry> &packets = all.entries;
    const size_t most = packets.size() * 16 + (1 << 20);
    Listing heard;
    const auto add = [&](qint64 index, qint64 time, qint64 unheard) {
        const Entry &packet = packets[size_t(std::max<qint64>(index, 0))];
        heard.entries.push_back({packet.offset, packet.size, int(unheard), time});
    };
    qint64 next = 0, silence = 0;
    for (const MovieEdit &edit : edits) {
        const qint64 end = edit.start < 0 ? edit.start : std::min(edit.start + edit.duration, all.end);
        if (edit.start >= end) {
            silence += edit.duration;
            continue;
        }
        const bool isFirst = heard.entries.empty();
        silence = std::min(silence, longestSilence);
        longestSilence -= silence;
        // Twice, or else the packets might seem to follow each other evenly, and be copied.
        for (int count = 0; count < 2 && silence && !isFirst; ++count)
            add(next - 1, heard.end, Entry::All);
        if (isFirst)
            heard.silence = silence;
        heard.end += std::exchange(silence, edit.duration - (end - edit.start));
        const auto behind = std::ranges::upper_bound(packets, edit.start, {}, &Entry::firstFrame);
        next = std::max<qint64>(behind - packets.begin() - 1, 0);
        // The first packets stand where they are in the file, so that they can be copied. The others that
        // only prepare the decoder take no time.
        const qint64 offset = heard.end - edit.start;
        for (qint64 index = isFirst ? std::max<qint64>(next - preroll, 0) : next - preroll; index < next;
             ++index)
            add(index, isFirst ? packets[size_t(index)].firstFrame + offset : heard.end, Entry::All);
        for (; next < qint64(packets.size()) && packets[size_t(next)].firstFrame < end; ++next) {
            const qint64 early =
                isFirst ? 0 : std::max<qint64>(edit.start - packets[size_t(next)].firstFrame, 0);
            add(next, packets[size_t(next)].firstFrame + early + offset, early);
        }
        heard.end += end - edit.start;
        if (heard.entries.size() > most)
            return {};
    }
    return heard;
}

/// By reading them all. `packet` is the first one.
int scan(AVFormatContext *container, LibavFile &io, AVStream *stream, AVPacket *packet, AVRational sample,
    Listing &listing) {
    // libav would collect all that follows a cut-off MP3 in memory, to look for another frame.
    constexpr qint64 LongestGap = 32 << 20;
    const bool isMp3 = !std::strcmp(container->iformat->name, "mp3");
    const auto skip = [&](bool atEnd) {
        return av_rescale_q(skipped(*packet, atEnd), sample, stream->time_base);
    };
    int result = 0;
    for (; result >= 0; result = av_read_frame(container, packet)) {
        if (packet->stream_index == stream->index && packet->pos >= 0) {
            const qint64 time = packet->pts != AV_NOPTS_VALUE ? packet->pts : listing.end;
            if (listing.entries.empty())
                listing.start = time + skip(false);
            listing.entries.push_back({packet->pos, packet->size, 0, time});
            listing.end = time + packet->duration - skip(true);
            listing.isLastOpen = packet->duration <= 0;
            if (isMp3)
                io.setEnd(packet->pos + packet->size + LongestGap);
        }
        av_packet_unref(packet);
    }
    return result == AVERROR_EOF ? 0 : result;
}
} // namespace

bool PacketTable::open(DiskFile &file, Error *error) {
    *this = {};
    if (!openWave(file)) {
        const FileReading reading(file.path(), FileReading::Library::Sound);
        if (!reading.isAllowed())
            return fail(error, Error::fromErrno(EBUSY, file.path()));
        LibavFile io(file);
        if (!openContainer(file, io, error))
            return false;
        // libav may take what can't be read for the end of the file.
        if (io.hasFailed())
            return fail(error, io.error(AVERROR(EIO)));
    }
    m_length = std::max<qint64>(m_length, 0);
    return isPlausible(m_format.format) ||
           fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, file.path()));
}

bool PacketTable::openWave(const DiskFile &file) {
    // Else it would be opened once more only to learn that.
    RiffFile riff;
    if (file.readAt(0, 4) != "RIFF" || !riff.open(file.path(), RiffFile::Access::Read))
        return false;
    const RiffFormat &wave = riff.format();
    const bool isFloat = wave.tag == 3;
    if ((wave.tag != 1 && !isFloat) || riff.dataOffset() < 0 || !wave.channels || !wave.sampleRate ||
        wave.bitsPerSample % 8 || wave.bytesPerFrame != wave.channels * wave.bitsPerSample / 8)
        return false;
    AVCodecID codec = AV_CODEC_ID_NONE;
    switch (wave.bitsPerSample) {
    case 8:
        codec = isFloat ? AV_CODEC_ID_NONE : AV_CODEC_ID_PCM_U8;
        break;
    case 16:
        codec = isFloat ? AV_CODEC_ID_NONE : AV_CODEC_ID_PCM_S16LE;
        break;
    case 24:
        codec = isFloat ? AV_CODEC_ID_NONE : AV_CODEC_ID_PCM_S24LE;
        break;
    case 32:
        codec = isFloat ? AV_CODEC_ID_PCM_F32LE : AV_CODEC_ID_PCM_S32LE;
        break;
    case 64:
        codec = isFloat ? AV_CODEC_ID_PCM_F64LE : AV_CODEC_ID_PCM_S64LE;
        break;
    }
    if (codec == AV_CODEC_ID_NONE)
        return false;

    m_codec.reset(avcodec_parameters_alloc());
    m_codec->codec_type = AVMEDIA_TYPE_AUDIO;
    m_codec->codec_id = codec;
    m_codec->sample_rate = int(wave.sampleRate);
    av_channel_layout_default(&m_codec->ch_layout, wave.channels);
    m_format = {
        AudioFileFormat::LinearPcm, {int(wave.sampleRate), wave.channels}, wave.bitsPerSample, isFloat};
    m_length = riff.length();
    m_dataOffset = riff.dataOffset();
    m_bytesPerFrame = wave.bytesPerFrame;
    return true;
}

bool PacketTable::openContainer(const DiskFile &file, LibavFile &io, Error *error) {
    const auto failAsCorrupt = [&] {
        return fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, file.path()));
    };
    // Else libav shows the file to each of its hundreds of formats.
    const bool isMpeg4 = file.readAt(4, 4) == "ftyp";
    const auto outline = readMovieOutline(file, error);
    if (!outline || (!isMpeg4 && !hasModestTags(file, error)))
        return false;
    AVFormatContext *context = avformat_alloc_context();
    context->pb = io.context();
    // No playlists or other formats that lead elsewhere.
    context->format_whitelist = av_strdup("mov,mp4,m4a,3gp,3g2,mj2,mp3,aac,wav,aiff,caf");
    AVDictionary *options = nullptr;
    // Nobody asks for them here, and it compares each with all others.
    av_dict_set(&options, "ignore_chapters", "1", 0);
    // It knows whole packets only, and takes silence within the sound for a stretch of it.
    if (!outline->edits.empty())
        av_dict_set(&options, "ignore_editlist", "1", 0);
    int result = avformat_open_input(&context, "", isMpeg4 ? av_find_input_format("mov") : nullptr, &options);
    av_dict_free(&options);
    if (result < 0)
        return fail(error, io.error(result));
    const FormatContext container(context);
    const bool isMovie = !std::strncmp(container->iformat->name, "mov", 3);
    const bool isListed = isMovie && !outline->isInPieces;
    if (!isListed && (result = avformat_find_stream_info(context, nullptr)) < 0)
        return fail(error, io.error(result));

    AVStream *stream = nullptr;
    for (unsigned index = 0; index < container->nb_streams; ++index)
        if (!stream && container->streams[index]->codecpar->codec_type == AVMEDIA_TYPE_AUDIO)
            stream = container->streams[index];
        else
            container->streams[index]->discard = AVDISCARD_ALL;
    if (!stream)
        return failAsCorrupt();
    m_codec.reset(avcodec_parameters_alloc());
    avcodec_parameters_copy(m_codec.get(), stream->codecpar);
    const AVCodecID codec = m_codec->codec_id;
    const int bits = isPcm(codec) ? av_get_exact_bits_per_sample(codec) : 0;
    const bool isFloat = codec >= AV_CODEC_ID_PCM_F32BE && codec <= AV_CODEC_ID_PCM_F64LE;
    m_format = {formatIDOf(codec), {m_codec->sample_rate, m_codec->ch_layout.nb_channels}, bits, isFloat};
    m_preroll = prerollOf(codec);

    const Packet packet(av_packet_alloc());
    while ((result = av_read_frame(context, packet.get())) >= 0 && packet->stream_index != stream->index)
        av_packet_unref(packet.get());
    if (result == AVERROR_EOF)
        return m_format.format.isValid() || failAsCorrupt();
    if (result < 0)
        return fail(error, io.error(result));

    const AVRational sample{1, std::max(m_codec->sample_rate, 1)};
    if (bits && !isMovie) {
        if (!isPlausible(m_format.format) || bits < 8 || packet->pos < 0)
            return failAsCorrupt();
        m_bytesPerFrame = bits / 8 * m_format.format.channels;
        m_dataOffset = packet->pos;
        const auto size = file.size(error);
        if (!size)
            return false;
        m_length = (qint64(*size) - m_dataOffset) / m_bytesPerFrame;
        if (stream->duration > 0)
            m_length = std::min<qint64>(m_length, av_rescale_q(stream->duration, stream->time_base, sample));
        return true;
    }

    Listing listing;
    if (isListed)
        listing = listed(stream, *packet, sample);
    else if ((result = scan(context, io, stream, packet.get(), sample, listing)) < 0)
        return fail(error, io.error(result));
    // Whatever the header claims, the sound ends with its last packet, and none lasts for hours.
    if (const size_t count = listing.entries.size(); count > 1 && !bits) {
        constexpr qint64 LongestPacket = 1 << 16;
        const auto lasting = [&](qint64 frames) -> qint64 {
            return av_rescale_q(frames, sample, stream->time_base);
        };
        const qint64 last = listing.entries[count - 1].firstFrame;
        const qint64 lastLength =
            std::max(last - listing.entries[count - 2].firstFrame, lasting(PcmFramesInPacket));
        listing.end = std::min(
            {listing.end, last + lastLength, listing.start + lasting(qint64(count) * LongestPacket)});
    }
    constexpr qint64 Day = 24 * 60 * 60;
    const qint64 longestSilence = av_rescale_q(Day, {1, 1}, stream->time_base);
    listing.silence = std::min(outline->silence, longestSilence);
    listing.start -= listing.silence;
    if (isListed && !outline->edits.empty()) {
        auto heard = edited(listing, outline->edits, m_preroll, longestSilence);
        if (!heard)
            return failAsCorrupt();
        listing = std::move(*heard);
    }
    m_entries = std::move(listing.entries);
    if (!findRealFormat(file, error))
        return false;
    const AVRational frame{1, m_format.format.sampleRate};
    for (Entry &entry : m_entries) {
        entry.firstFrame = av_rescale_q(entry.firstFrame - listing.start, stream->time_base, frame);
        if (entry.unheard && entry.unheard != Entry::All)
            entry.unheard = int(av_rescale_q(entry.unheard, stream->time_base, frame));
    }
    m_length = std::max<qint64>(av_rescale_q(listing.end - listing.start, stream->time_base, frame), 0);
    m_silence = av_rescale_q(listing.silence, stream->time_base, frame);
    if (listing.isLastOpen) {
        PacketDecoder decoder;
        std::vector<float> samples;
        const Packet last = read(file, count() - 1, error);
        if (!last || !decoder.open(*m_codec, file.path(), error))
            return false;
        decoder.decode(last.get(), samples);
        m_length += qint64(samples.size()) / std::max(decoder.format().channels, 1);
    }
    return true;
}

/// The decoder knows the sample rate and channels better than the container: both may double in AAC files.
bool PacketTable::findRealFormat(const DiskFile &file, Error *error) {
    PacketDecoder decoder;
    if (!decoder.open(*m_codec, file.path(), error))
        return false;
    std::vector<float> samples;
    // The first ones tell it, unless they are damaged. Where hardly any of the others can be decoded either,
    // the table leads astray, and nothing would be heard of a sound that a repair can find.
    constexpr qint64 First = 8, Others = 32, FewestOthers = 4;
    qint64 decoded = 0;
    bool isDecoded = false;
    for (qint64 attempt = 0; !isDecoded && attempt < std::min(First + Others, count()); ++attempt) {
        const qint64 index =
            attempt < First ? attempt : First + (attempt - First) * (count() - First) / Others;
        const Packet packet = read(file, index, error);
        if (!packet)
            return false;
        // Some garbage looks like a packet.
        decoded += decoder.decode(packet.get(), samples);
        isDecoded = decoded >= (attempt < First ? 1 : FewestOthers);
    }
    const bool isAac = m_codec->codec_id == AV_CODEC_ID_AAC;
    if (isDecoded) {
        m_format.format = decoder.format();
        // High-efficiency AAC: what its upper half is made of is told only now and then.
        if (isAac && qint64(samples.size()) > 1024 * m_format.format.channels)
            m_preroll = 32;
    }
    return (m_format.format.isValid() && (isDecoded || !isAac || !count())) ||
           fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, file.path()));
}

int PacketTable::bitRate() const {
    qint64 bytes = m_length * m_bytesPerFrame;
    for (const Entry &entry : m_entries)
        bytes += entry.size;
    return m_length ? int(double(bytes) * 8 / 1000 * m_format.format.sampleRate / double(m_length)) : 0;
}

qint64 PacketTable::count() const {
    return m_bytesPerFrame ? (m_length + PcmFramesInPacket - 1) / PcmFramesInPacket
                           : qint64(m_entries.size());
}

PacketTable::Entry PacketTable::entry(qint64 index) const {
    if (!m_bytesPerFrame)
        return m_entries[size_t(index)];
    const qint64 first = index * PcmFramesInPacket;
    const qint64 frames = std::min(PcmFramesInPacket, m_length - first);
    return {m_dataOffset + first * m_bytesPerFrame, int(frames * m_bytesPerFrame), 0, first};
}

qint64 PacketTable::indexOf(qint64 frame) const {
    if (m_bytesPerFrame)
        return frame / PcmFramesInPacket;
    const auto next = std::upper_bound(m_entries.begin(), m_entries.end(), frame,
        [](qint64 value, const Entry &entry) { return value < entry.firstFrame; });
    return std::max<qint64>(next - m_entries.begin() - 1, 0);
}

Packet PacketTable::read(const DiskFile &file, qint64 index, Error *error) const {
    const Entry place = entry(index);
    const auto size = file.size(error);
    if (!size)
        return nullptr;
    Packet packet(av_packet_alloc());
    if (place.size <= 0 || place.offset < 0 || place.size > qint64(*size) - place.offset ||
        av_new_packet(packet.get(), place.size) < 0) {
        fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, file.path()));
        return nullptr;
    }
    if (!file.readAt(quint64(place.offset), packet->data, size_t(place.size), error))
        return nullptr;
    return packet;
}
