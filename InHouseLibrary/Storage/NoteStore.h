#pragma once

#include "Platform/Files/MappedFile.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"

#include <memory>

class KTNSProgress;

/// The notebook that notes go into when none is named.
inline const QString KTNSFileManagerEvernoteDefaultNotebookGUID = u"~"_s;

/// What the store of a note service does beside a KTNSFileManager's work: its folders are notebooks with
/// notes in them, which it knows by identifiers. All wait for the service; a null answer is a failure.
class NoteStore {
public:
    virtual ~NoteStore() = default;
    /// The address with identifiers in the place of names, as far as there is what they name.
    virtual Url URLFindingGuidsInURL(const Url &url, Error *error) = 0;
    /// Makes a notebook and answers its identifier.
    virtual QString guidForCreatingDirectoryAtURL(const Url &url, Error *error) = 0;
    /// Makes a note of its HTML and answers its identifier; its notebook may be named, and is made where it
    /// is missing. The progress is ended.
    virtual QString guidForCreatingFileAtURL(const Url &url, const MappedFile &contents, Error *error,
        const std::shared_ptr<KTNSProgress> &progress) = 0;
};
