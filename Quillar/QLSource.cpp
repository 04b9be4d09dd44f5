#include "Quillar/QLSource.h"

QByteArray QLSource::bytesAt(quint64 offset, quint64 size) const {
    if (offset > m_size || size > m_size - offset)
        return {};
    if (m_data)
        return m_data->mid(static_cast<qsizetype>(offset), static_cast<qsizetype>(size));
    const auto held = static_cast<quint64>(m_window.size());
    if (offset < m_windowStart || offset + size > m_windowStart + held) {
        m_window = m_file->readAt(offset, std::min(std::max(size, m_readAhead), m_size - offset));
        m_windowStart = offset;
        if (m_window.isNull())
            return {};
    }
    return m_window.mid(static_cast<qsizetype>(offset - m_windowStart), static_cast<qsizetype>(size));
}
