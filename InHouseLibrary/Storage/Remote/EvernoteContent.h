#pragma once

#include "Platform/Files/MappedFile.h"
#include "Platform/Optional/EDAMNoteStore.h"

// The markup of notes, which is a kind of XML, and HTML.

/// A note document with the body given. What the whole note has for attributes begins with a blank.
QString noteDocument(const QString &body, const QString &attributes = {});
/// The text itself if it is well-formed markup; else the markup that shows it as it stands. Lines of a text
/// without tags stay lines.
QString noteBodyFromText(const QString &text);
/// The note document for any text: itself, if it is one.
QString noteDocumentFromText(const QString &text);

/// The note as a page with those of its media inside that are there. Null on failure.
QString HTMLForNote(EDAMNoteStore &store, const QString &guid, Error *error);
/// The note document for such a page; other contents stay.
MappedFile contentsWithoutHTMLFrame(const MappedFile &contents);
