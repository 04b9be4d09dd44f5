#pragma once

#include <QString>

// u"…"_s is a QString.
using namespace Qt::StringLiterals;

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"

#include <QAccessible>
#include <QByteArray>
#include <QDateTime>
#include <QEvent>
#include <QHash>
#include <QIcon>
#include <QImage>
#include <QList>
#include <QMap>
#include <QPainter>
#include <QPointer>
#include <QScopeGuard>
#include <QString>
#include <QStringList>
#include <QVariant>
#include <QVariantMap>
#include <QWidget>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <unordered_map>
#include <vector>
