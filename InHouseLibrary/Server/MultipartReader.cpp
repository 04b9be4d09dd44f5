/*
 * Cuts a form into parts while it arrives and reports them through three handlers. read() adds a
 * piece to m_input and calls step() until that needs more bytes or fails; step() removes from
 * m_input what it has dealt with and moves m_state on. A part goes through BoundaryEnd, Head and
 * Data, and the next boundary leads back to BoundaryEnd or, if it is the last, to Finished.
 */
#include "InHouseLibrary/Server/MultipartReader.h"

#include <QRegularExpression>

namespace {
// In bytes. Without a limit, a head that never ends would fill the memory.
constexpr qsizetype longestHead = 64 * 1024;
}

MultipartReader::MultipartReader(const QByteArray &boundary, Handlers handlers)
    : m_delimiter("\r\n--" + boundary)
    , m_handlers(std::move(handlers))
    // So that the first boundary looks like all others.
    , m_input("\r\n") {}

bool MultipartReader::read(const QByteArray &piece) {
    m_input += piece;
    for (;;) {
        switch (step()) {
        case Step::Done:
            continue;
        case Step::Waits:
            return true;
        case Step::Failed:
            return false;
        }
    }
}

MultipartReader::Step MultipartReader::step() {
    switch (m_state) {
    case State::Preamble:
    case State::Data:
        return readData();
    case State::BoundaryEnd: {
        const qsizetype end = m_input.indexOf('\n');
        // Two hyphens after a boundary mark the last one. If only the first has come, there is no
        // line end either, so the step waits for more.
        if (m_input.startsWith("--")) {
            m_state = State::Finished;
            return Step::Done;
        }
        if (end < 0)
            return m_input.size() > longestHead ? Step::Failed : Step::Waits;
        m_input.remove(0, end + 1);
        m_state = State::Head;
        return Step::Done;
    }
    case State::Head: {
        const qsizetype end = m_input.indexOf("\r\n\r\n");
        if (end < 0)
            return m_input.size() > longestHead ? Step::Failed : Step::Waits;
        const Part part = partWithHead(m_input.left(end));
        // The line before the next boundary may be the empty one that ends the head.
        m_input.remove(0, end + 4);
        m_state = State::Data;
        return m_handlers.began(part) ? Step::Done : Step::Failed;
    }
    case State::Finished:
        // What follows the last boundary doesn't belong to the form and is dropped.
        m_input.clear();
        return Step::Waits;
    }
    return Step::Failed;
}

MultipartReader::Step MultipartReader::readData() {
    // Without a boundary, all but the last m_delimiter.size() - 1 bytes can go. For the boundary
    // "ab" the delimiter has 6 bytes: of 10 bytes 5 are passed on and 5 stay. With fewer than 6
    // the size is 0 or negative, and nothing moves.
    const qsizetype boundary = m_input.indexOf(m_delimiter);
    // What may be the beginning of one stays until more has come.
    const qsizetype size = boundary < 0 ? m_input.size() - m_delimiter.size() + 1 : boundary;
    const bool isPart = m_state == State::Data;
    // The handler sees a view into m_input, which is good only until it returns. Bytes before the
    // first boundary reach no handler.
    if (size > 0 && isPart && !m_handlers.data(QByteArrayView(m_input).first(size)))
        return Step::Failed;
    if (boundary < 0) {
        m_input.remove(0, std::max<qsizetype>(size, 0));
        return Step::Waits;
    }
    m_input.remove(0, boundary + m_delimiter.size());
    m_state = State::BoundaryEnd;
    return !isPart || m_handlers.ended() ? Step::Done : Step::Failed;
}

MultipartReader::Part MultipartReader::partWithHead(const QByteArray &head) {
    static const QRegularExpression disposition(u"^Content-Disposition:(.*)$"_s,
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::MultilineOption);
    // The second group is a quoted value, which may hold semicolons, the third a bare one. From
    // form-data; name="file"; filename="a;b.txt" come file and a;b.txt.
    static const QRegularExpression parameter(u";\\s*(\\w+)=(?:\"([^\"]*)\"|([^;\\s]*))"_s);
    Part part;
    auto parameters = parameter.globalMatch(disposition.match(QString::fromUtf8(head)).captured(1));
    while (parameters.hasNext()) {
        const auto match = parameters.next();
        QString value = match.hasCaptured(2) ? match.captured(2) : match.captured(3);
        // So browsers write what would end the name.
        value.replace(u"%22"_s, u"\""_s);
        if (match.captured(1) == u"name")
            part.name = value;
        else if (match.captured(1) == u"filename")
            part.fileName = value.isNull() ? u""_s : value;
    }
    return part;
}
