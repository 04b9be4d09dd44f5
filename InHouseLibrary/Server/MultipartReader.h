#pragma once

#include <QByteArray>
#include <QString>

#include <functional>

/// Takes a form that a browser sends ("multipart/form-data") apart, however it is cut into pieces.
class MultipartReader {
public:
    struct Part {
        QString name;
        /// Null for a field without a file.
        QString fileName;
    };
    /// False ends the reading.
    struct Handlers {
        std::function<bool(const Part &)> began;
        std::function<bool(QByteArrayView)> data;
        std::function<bool()> ended;
    };

    /// The boundary as the type of the body names it.
    MultipartReader(const QByteArray &boundary, Handlers handlers);
    /// False when a handler has ended it, or for what isn't such a form.
    bool read(const QByteArray &piece);
    bool isFinished() const { return m_state == State::Finished; }

private:
    enum class State { Preamble, BoundaryEnd, Head, Data, Finished };
    /// Nothing when more must come first.
    enum class Step { Done, Waits, Failed };
    Step step();
    Step readData();
    static Part partWithHead(const QByteArray &head);

    const QByteArray m_delimiter;
    const Handlers m_handlers;
    State m_state = State::Preamble;
    QByteArray m_input;
};
