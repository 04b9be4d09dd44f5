/*
 * Keeps one picture and hands it to the image view, whether that is there already or is made
 * later.
 */
#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "InHouseLibrary/Interface/Controls/KTUIImageView.h"

/// One picture that fills the screen.
class KTUIImageViewController : public KTUIViewControllerOrientable {
public:
    void init(const QImage &image = {}) { m_image = image; }

    const QImage &image() const { return m_image; }
    void setImage(const QImage &image) {
        m_image = image;
        // Until the view is loaded, keeping the picture is enough, as loadView() passes it on. The
        // cast relies on loadView() making a KTUIImageView.
        if (isViewLoaded())
            static_cast<KTUIImageView *>(view())->setImage(image);
    }

protected:
    QWidget *loadView() override { return new KTUIImageView(m_image); }

private:
    QImage m_image;
};
