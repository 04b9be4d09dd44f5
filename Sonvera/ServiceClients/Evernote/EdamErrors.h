#pragma once

#include "Platform/Optional/EDAMNoteStore.h"

// What goes wrong in calls, in words for the user.

/// The service was reached and refused; `answer` has the exception by its kind: "user", "system" or
/// "notFound". Without any, the service has said nothing.
Error errorFromRefusal(const QString &callName, const QVariantMap &answer);
/// The service couldn't handle the call at all: a "message" and a "type" of Thrift's own.
Error errorFromFailure(const QVariantMap &failure);
Error errorForUnreadableReply();
/// A record can't be sent: `field` isn't one of its, or can't hold its value.
Error errorForMisfit(const QString &callName, const QString &field);
