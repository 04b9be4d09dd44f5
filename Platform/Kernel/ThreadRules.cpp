#include "Platform/Kernel/ThreadRules.h"

#ifndef NDEBUG

#include "Platform/Kernel/MainLoop.h"

void expectMainThread(const char *function) {
    if (!MainLoop::shared().isMainThread())
        qFatal("%s() belongs to the main thread, and was called on another one", function);
}

void expectOtherThread(const char *function) {
    if (MainLoop::shared().isMainThread())
        qFatal("%s() may wait for long, and was called on the main thread", function);
}

#endif
