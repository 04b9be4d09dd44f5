#include "Transcriber/Messages.h"

#include <ggml-backend.h>
#include <whisper.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <poll.h>
#include <string>
#include <sys/resource.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

// Turns speech into text in a process of its own: a damaged model may crash it or keep it busy for ever.
// Arguments: the model's file and the code of the language. Standard input is the socket to talk over.

namespace {
constexpr int Socket = STDIN_FILENO;

/// Everything else on the machine comes first, and if memory runs out, this goes before anything is lost.
void stepBack() {
    setpriority(PRIO_PROCESS, 0, 10);
    if (const int file = open("/proc/self/oom_score_adj", O_WRONLY | O_CLOEXEC); file >= 0) {
        [[maybe_unused]] const ssize_t written = write(file, "1000", 4);
        close(file);
    }
    const rlimit none = {0, 0};
    setrlimit(RLIMIT_CORE, &none);
    setenv("GGML_NO_BACKTRACE", "1", 1);
}

/// Threads that wait for each other should sleep: on a busy machine, those that look again and again keep the
/// others from coming. That is read before main() begins, so the program starts once more.
void letWaitingThreadsSleep(char **arguments) {
    constexpr const char *Policy = "OMP_WAIT_POLICY";
    if (getenv(Policy))
        return;
    setenv(Policy, "passive", 1);
    execv("/proc/self/exe", arguments);
}

void endWithSocket() {
    std::thread([] {
        pollfd socket = {Socket, POLLRDHUP, 0};
        while (poll(&socket, 1, -1) <= 0)
            ;
        _exit(EXIT_SUCCESS);
    }).detach();
}

/// Lets the process end if it computes for longer than that from now on: no work takes so long.
void allowSeconds(rlim_t seconds) {
    rusage used = {};
    getrusage(RUSAGE_SELF, &used);
    rlimit limit = {};
    getrlimit(RLIMIT_CPU, &limit);
    limit.rlim_cur = std::min(limit.rlim_max, rlim_t(used.ru_utime.tv_sec + used.ru_stime.tv_sec) + seconds);
    setrlimit(RLIMIT_CPU, &limit);
}

/// The variants for different processors stand beside whisper's library, and the best one is taken.
bool loadProcessorSupport() {
    Dl_info library = {};
    if (!dladdr(reinterpret_cast<void *>(&whisper_full), &library))
        return false;
    const auto folder = std::filesystem::canonical(library.dli_fname).parent_path();
    ggml_backend_load_all_from_path(folder.c_str());
    return ggml_backend_dev_by_type(GGML_BACKEND_DEVICE_TYPE_CPU) != nullptr;
}

bool receive(void *bytes, size_t size) {
    return size == 0 || recv(Socket, bytes, size, MSG_WAITALL) == ssize_t(size);
}

void answer(
    Transcriber::Answer::Kind kind, int64_t start = 0, int64_t end = 0, const std::string &text = {}) {
    const Transcriber::Answer answer = {kind, int32_t(start), int32_t(end), uint32_t(text.size())};
    std::string bytes(reinterpret_cast<const char *>(&answer), sizeof answer);
    bytes += text;
    for (size_t sent = 0; sent < bytes.size();) {
        const ssize_t count = send(Socket, bytes.data() + sent, bytes.size() - sent, MSG_NOSIGNAL);
        if (count < 0)
            _exit(EXIT_SUCCESS);
        sent += size_t(count);
    }
}

/// Whisper hears words in silence.
bool isSilent(const std::vector<int16_t> &samples) {
    constexpr int Quietest = 10; // -70 dB
    return std::all_of(
        samples.begin(), samples.end(), [](int16_t sample) { return std::abs(int(sample)) < Quietest; });
}

whisper_full_params settings(const char *language) {
    whisper_full_params settings = whisper_full_default_params(WHISPER_SAMPLING_GREEDY);
    settings.language = language;
    settings.n_threads = std::clamp(int(std::thread::hardware_concurrency()) / 2, 1, 8);
    settings.print_progress = false;
    settings.print_timestamps = false;
    settings.suppress_nst = true;
    // Where it hears badly it tries again and again; by default that takes up to 26 times as long.
    settings.temperature_inc = 0.4F;
    settings.greedy.best_of = 2;
    // Segments of a subtitle's length, so that words stay with their sound when a memo is cut.
    settings.token_timestamps = true;
    settings.max_len = 50;
    settings.split_on_word = true;
    return settings;
}
} // namespace

int main(int count, char **arguments) {
    if (count != 3)
        return EXIT_FAILURE;
    letWaitingThreadsSleep(arguments);
    stepBack();
    endWithSocket();
    whisper_log_set([](ggml_log_level, const char *, void *) {}, nullptr);
    if (!loadProcessorSupport())
        return Transcriber::NoProcessorSupport;
    constexpr rlim_t LoadingSeconds = 120, StretchSeconds = 3600;
    allowSeconds(LoadingSeconds);
    whisper_context_params contextSettings = whisper_context_default_params();
    contextSettings.use_gpu = false;
    whisper_context *whisper = whisper_init_from_file_with_params(arguments[1], contextSettings);
    if (!whisper)
        return Transcriber::UnreadableModel;

    std::vector<int16_t> samples;
    std::vector<float> sound;
    for (uint32_t size = 0; receive(&size, sizeof size);) {
        samples.resize(size);
        if (!receive(samples.data(), size * sizeof(int16_t)))
            break;
        allowSeconds(StretchSeconds);
        if (!isSilent(samples)) {
            sound.resize(samples.size());
            std::transform(samples.begin(), samples.end(), sound.begin(),
                [](int16_t sample) { return float(sample) / 32768; });
            if (whisper_full(whisper, settings(arguments[2]), sound.data(), int(sound.size())) != 0)
                return EXIT_FAILURE;
            for (int index = 0; index < whisper_full_n_segments(whisper); ++index)
                answer(Transcriber::Answer::Segment, whisper_full_get_segment_t0(whisper, index) * 10,
                    whisper_full_get_segment_t1(whisper, index) * 10,
                    whisper_full_get_segment_text(whisper, index));
        }
        answer(Transcriber::Answer::Done);
    }
    // Without freeing gigabytes one by one.
    _exit(EXIT_SUCCESS);
}
