#pragma once

#include "Platform/Files/DiskFile.h"

struct evp_md_ctx_st;

/// Of bytes that are added one after another. Qt's own takes three times as long.
class Sha1 {
public:
    Sha1();
    void add(const QByteArray &bytes);
    /// Once, at the end.
    QByteArray result();

private:
    std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st *)> m_context;
};

// What services say of a file's contents, to know it without fetching it. Null when it can't be read.

QString dropboxContentHash(const DiskFile &file);
/// The "quickXorHash" of OneDrive and SharePoint.
QString quickXorHash(const DiskFile &file);
/// Box's "sha1".
QString sha1Hash(const DiskFile &file);
