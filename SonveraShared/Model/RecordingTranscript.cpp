#include "SonveraShared/Model/Recording.h"

SVTranscription Recording::transcription() {
    return {};
}

void Recording::setTranscription(const SVTranscription &) {}

SVTranscription Recording::hydrateTranscription() {
    return {};
}

SVTranscription Recording::transcriptionFromURLCoordinately(const Url &) {
    return {};
}
