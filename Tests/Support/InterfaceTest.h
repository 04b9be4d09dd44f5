#pragma once

#include "Platform/Interface/Window.h"
#include "Platform/Kernel/MainLoop.h"

#include <QApplication>
#include <QTest>

#include <gtest/gtest.h>

/// Tests with real widgets in a window, on the manual clock.
class InterfaceTest : public ::testing::Test {
protected:
    InterfaceTest() {
        static int argc = 1;
        static char name[] = "test", *argv[] = {name, nullptr};
        // Kept until the process ends, as a program's own would be.
        static auto *application = new QApplication(argc, argv);
        Q_UNUSED(application)
        MainLoop::shared().useManualClock();
        window = std::make_unique<Window>();
        window->resize(1200, 800);
        window->show();
        window->activateWindow();
        settle(0);
    }
    void TearDown() override {
        window.reset();
        settle();
    }

    /// Lets time go, by default until every movement has ended.
    static void settle(double seconds = 1) { MainLoop::shared().advance(seconds); }
    /// Puts a widget alone into the window, which takes it.
    void show(QWidget *widget) {
        widget->setParent(window.get());
        widget->show();
        settle(0);
    }
    static void drag(QWidget *widget, const QPoint &from, const QPoint &to) {
        QTest::mousePress(widget, Qt::LeftButton, {}, from);
        QTest::mouseMove(widget, to);
        QTest::mouseRelease(widget, Qt::LeftButton, {}, to);
    }
    static QPointingDevice *finger() {
        static QPointingDevice *finger = QTest::createTouchDevice();
        return finger;
    }
    /// A finger on the window, from one place to another in a few steps; lifted unless `stays`.
    void swipe(const QPoint &from, const QPoint &to, bool stays = false) {
        QTest::touchEvent(window.get(), finger()).press(0, from, window.get());
        for (int step = 1; step <= 5; ++step) {
            settle(0.016);
            QTest::touchEvent(window.get(), finger()).move(0, from + (to - from) * step / 5, window.get());
        }
        if (!stays)
            QTest::touchEvent(window.get(), finger()).release(0, to, window.get());
    }
    void lift(const QPoint &place) {
        QTest::touchEvent(window.get(), finger()).release(0, place, window.get());
    }

    std::unique_ptr<Window> window;
};
