#pragma once

#include "Platform/Interface/Control.h"
#include "Platform/Interface/InterfaceImage.h"

#include <map>

/// The pictures that a part of a control has in its states. A state without one shows that of the normal
/// state.
class StateImages {
public:
    void set(const InterfaceImage &image, unsigned state) { m_images[state] = image; }
    const InterfaceImage &image(unsigned state) const {
        static const InterfaceImage none;
        auto found = m_images.find(state & ~unsigned(Control::Focused));
        if (found == m_images.end())
            found = m_images.find(Control::Normal);
        return found == m_images.end() ? none : found->second;
    }
    bool isEmpty() const { return m_images.empty(); }

private:
    std::map<unsigned, InterfaceImage> m_images;
};
