#pragma once

#include "DesktopSearch/MemoIndex.h"

#include <QDBusVirtualObject>

#include <functional>
#include <optional>

/// Answers the searches of GNOME's shell and of KDE's KRunner with memos, and opens those that are chosen.
class SearchService : public QDBusVirtualObject {
public:
    /// `wasAsked` is called for each question.
    SearchService(const MemoIndex &index, std::function<void()> wasAsked);

    QString introspect(const QString &path) const override;
    bool handleMessage(const QDBusMessage &message, const QDBusConnection &connection) override;

private:
    // Nothing for a question that nobody knows.
    std::optional<QVariantList> answerToShell(const QString &member, const QVariantList &arguments);
    std::optional<QVariantList> answerToRunner(const QString &member, const QVariantList &arguments);

    const MemoIndex m_index;
    const std::function<void()> m_wasAsked;
    /// Lets the window that comes next take the focus.
    QString m_activationToken;
};
