#pragma once

#include "InHouseLibrary/Foundation/Application/KTNSLibraryBundle.h"

/// The in-house library's texts and pictures: a folder among the application's resources. The application's
/// own win over them once it has set itself as override bundle.
class KTLibraryBundle : public KTNSLibraryBundle {
public:
    static const std::shared_ptr<KTLibraryBundle> &mainBundle();

    void init();
    QString bundleIdentifier() const override { return u"KTLibraryBundle"_s; }
    QStringList localizations() const override;
    /// Where the folder lies below the application's resources.
    QString bundleRelativePath() const;
    QString relativePathForResource(const QString &name, const QString &type) const;

    QString localizedStringForKey(const QString &key, const QString &table = {}) const override;
    using KTNSLibraryBundle::dataForResource;
    MappedFile dataForResource(
        const QString &name, const QString &type, const QString &localization) const override;

    // Of the shared instance.
    static QImage KT_imageNamed(const QString &name) { return mainBundle()->imageNamed(name); }
    static InterfaceImage KT_imageNamed(const QString &lightName, const QString &darkName);
    static InterfaceImage KT_stretchableImageNamed(
        const QString &lightName, const QString &darkName, int leftCapWidth, int topCapHeight);

protected:
    /// Any picture of the override bundle wins over the library's, and a device's variant over a denser one.
    QImage loadImage(const QString &name) const override;

private:
    std::shared_ptr<Bundle> m_bundle;
};
