#include "SonveraShared/Transcription/SpeechStretches.h"

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Transcriber/Messages.h"

#include <cmath>
#include <numeric>

namespace {
constexpr AudioFormat Format = {Transcriber::SampleRate, 1};
constexpr qint64 InMemory = 60 * Format.sampleRate;

/// Where the sound is quietest in the last third, in the middle of a third of a second.
size_t quietestPlace(const std::vector<qint16> &samples) {
    constexpr size_t Step = Format.sampleRate / 50, Steps = 16;
    const size_t from = samples.size() * 2 / 3;
    std::vector<double> energies;
    for (size_t start = from; start + Step <= samples.size(); start += Step) {
        double energy = 0;
        for (size_t index = start; index < start + Step; ++index)
            energy += double(samples[index]) * samples[index];
        energies.push_back(energy);
    }
    size_t best = 0;
    double least = INFINITY;
    // The latest of several, so that there are few stretches.
    for (size_t first = 0; first + Steps <= energies.size(); ++first) {
        const double energy = std::accumulate(
            energies.begin() + ptrdiff_t(first), energies.begin() + ptrdiff_t(first + Steps), 0.0);
        if (energy <= least) {
            least = energy;
            best = first;
        }
    }
    return from + (best + Steps / 2) * Step;
}
} // namespace

SpeechStretches::SpeechStretches() = default;
SpeechStretches::~SpeechStretches() = default;

double SpeechStretches::duration() const {
    return double(m_taken + waiting()) / Format.sampleRate;
}

void SpeechStretches::append(const AudioBuffer &buffer) {
    if (buffer.isEmpty())
        return;
    if (m_converter && m_converter->from() != buffer.format())
        store(m_converter->drain());
    if (!m_converter || m_converter->from() != buffer.format())
        m_converter.emplace(buffer.format(), Format);
    store(m_converter->convert(buffer));
}

void SpeechStretches::end() {
    if (m_converter)
        store(m_converter->drain());
    m_hasEnded = true;
}

void SpeechStretches::store(const AudioBuffer &buffer) {
    std::transform(buffer.samples(), buffer.samples(buffer.frames()), std::back_inserter(m_samples),
        [](float sample) { return qint16(std::lround(std::clamp(sample, -1.0F, 1.0F) * 32767)); });
    if (qint64(m_samples.size()) > InMemory)
        moveToFile();
}

void SpeechStretches::moveToFile() {
    if (!m_file.isOpen()) {
        const QString path = FileManager::defaultManager().createTemporaryFile(Containers::temporary());
        if (path.isNull() || !m_file.open(path, DiskFile::Mode::Creating))
            return;
        // The file goes with the program, however that ends.
        FileManager::defaultManager().removeItem(path);
    }
    if (m_readFromFile == m_inFile)
        m_readFromFile = m_inFile = 0;
    const QByteArrayView bytes(
        reinterpret_cast<const char *>(m_samples.data()), qsizetype(m_samples.size() * sizeof(qint16)));
    // Without room on the disk it stays in memory.
    if (!m_file.writeAt(quint64(m_inFile) * sizeof(qint16), bytes))
        return;
    m_inFile += qint64(m_samples.size());
    m_samples.clear();
}

bool SpeechStretches::isReady() const {
    return waiting() >= (m_hasEnded ? 1 : Transcriber::LongestStretch);
}

std::optional<SpeechStretch> SpeechStretches::take(Error *error) {
    if (!isReady())
        return std::nullopt;
    const bool isRest = m_hasEnded && waiting() <= Transcriber::LongestStretch;
    const qint64 available = std::min<qint64>(waiting(), Transcriber::LongestStretch);
    SpeechStretch stretch = {m_taken, std::vector<qint16>(size_t(available))};
    const qint64 fromFile = std::min(available, m_inFile - m_readFromFile);
    if (fromFile > 0 && !m_file.readAt(quint64(m_readFromFile) * sizeof(qint16), stretch.samples.data(),
                            size_t(fromFile) * sizeof(qint16), error))
        return std::nullopt;
    std::copy_n(m_samples.begin(), available - fromFile, stretch.samples.begin() + fromFile);
    if (!isRest)
        stretch.samples.resize(quietestPlace(stretch.samples));

    const qint64 taken = qint64(stretch.samples.size());
    const qint64 takenFromFile = std::min(taken, fromFile);
    m_readFromFile += takenFromFile;
    m_samples.erase(m_samples.begin(), m_samples.begin() + (taken - takenFromFile));
    m_taken += taken;
    return stretch;
}
