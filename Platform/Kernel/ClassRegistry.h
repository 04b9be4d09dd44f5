#pragma once

#include "Platform/Kernel/Object.h"

#include <QStringList>

/// Makes objects by class name, for parts of the system that may be missing and for classes named in stored
/// text.
///
/// Every module registers its classes in an explicit call at start. A purpose keeps the names that outside
/// text may give (JSON, archives) apart from all others.
class ClassRegistry {
public:
    using Factory = std::function<ObjectPointer()>;
    static ClassRegistry &shared();

    void add(const QString &className, Factory factory, const QString &purpose = {});
    void remove(const QString &className, const QString &purpose = {});
    bool contains(const QString &className, const QString &purpose = {}) const;
    /// Null for an unknown name.
    ObjectPointer make(const QString &className, const QString &purpose = {}) const;
    template <typename T>
    std::shared_ptr<T> make(const QString &className, const QString &purpose = {}) const {
        return std::dynamic_pointer_cast<T>(make(className, purpose));
    }
    QStringList classNames(const QString &purpose = {}) const;

private:
    struct Private;
    ClassRegistry();
    ~ClassRegistry();
    std::unique_ptr<Private> d;
};
