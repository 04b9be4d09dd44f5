#pragma once

#include "Platform/Kernel/Error.h"

#include <QStringList>

class QPrinter;
class QWidget;

/// Puts files and widgets on paper.
namespace Printing {
/// One text or web page, or pictures and PDF documents, each beginning on a page of its own. Any thread;
/// takes its time. The printer belongs to this call.
bool printFiles(const QStringList &paths, QPrinter &printer, Error *error = nullptr);
/// A widget with a text prints all of it, others what they show. Main thread.
bool printWidget(QWidget *widget, QPrinter &printer);
} // namespace Printing
