#include "Platform/Files/TypeRegistry.h"

#include <QHash>

namespace {
// The first extension and the first MIME type are the preferred ones. Where types share one, the earlier row
// wins.
struct Row {
    const char *type;
    const char *conformsTo;
    const char *extensions;
    const char *mimeTypes;
};

constexpr Row rows[] = {
    {"public.item", "", "", ""},
    {"public.content", "", "", ""},
    {"public.composite-content", "public.content", "", ""},
    {"public.data", "public.item", "", "application/octet-stream"},
    {"public.directory", "public.item", "", ""},
    {"public.folder", "public.directory", "", ""},
    {"public.volume", "public.folder", "", ""},
    {"com.apple.package", "public.directory", "", ""},
    {"com.apple.bundle", "public.directory", "bundle", ""},
    {"public.symlink", "public.item", "", ""},
    {"public.archive", "", "", ""},
    {"public.url", "public.data", "", "text/uri-list"},
    {"public.file-url", "public.url", "", ""},
    {"public.contact", "", "", ""},
    {"public.message", "", "", ""},
    {"public.calendar-event", "", "", ""},
    {"public.font", "", "", ""},
    {"public.database", "", "", ""},
    {"public.executable", "public.item", "", ""},

    {"public.text", "public.data public.content", "", ""},
    {"public.plain-text", "public.text", "txt text", "text/plain"},
    {"public.utf8-plain-text", "public.plain-text", "", "text/plain;charset=utf-8"},
    {"public.utf16-plain-text", "public.plain-text", "", "text/plain;charset=utf-16"},
    {"public.rtf", "public.text", "rtf", "text/rtf application/rtf"},
    {"com.apple.rtfd", "com.apple.package public.composite-content", "rtfd", ""},
    {"public.html", "public.text", "html htm shtml", "text/html"},
    {"public.xhtml", "public.xml", "xhtml xht", "application/xhtml+xml"},
    {"public.xml", "public.text", "xml", "application/xml text/xml"},
    {"public.css", "public.text", "css", "text/css"},
    {"public.json", "public.text", "json", "application/json"},
    {"public.yaml", "public.text", "yml yaml", "application/x-yaml"},
    {"net.daringfireball.markdown", "public.text", "md markdown", "text/markdown"},
    {"public.comma-separated-values-text", "public.delimited-values-text", "csv", "text/csv"},
    {"public.tab-separated-values-text", "public.delimited-values-text", "tsv", "text/tab-separated-values"},
    {"public.delimited-values-text", "public.text", "", ""},
    {"public.log", "public.plain-text", "log", ""},
    {"org.w3.webvtt", "public.text", "vtt", "text/vtt"},
    {"org.subrip.srt", "public.text", "srt", "application/x-subrip"},
    {"public.vcard", "public.text public.contact", "vcf vcard", "text/vcard text/x-vcard text/directory"},
    {"com.apple.ical.ics", "public.text public.calendar-event", "ics ical", "text/calendar"},
    {"public.email-message", "public.data public.message", "eml", "message/rfc822"},
    {"com.apple.property-list", "public.data", "plist", "application/x-plist"},
    {"com.apple.xml-property-list", "public.xml com.apple.property-list", "", ""},
    {"com.apple.binary-property-list", "com.apple.property-list", "", ""},
    {"com.apple.webarchive", "public.data public.composite-content", "webarchive",
        "application/x-webarchive"},
    {"com.apple.web-internet-location", "public.data", "webloc", ""},
    {"com.microsoft.internet-shortcut", "public.data", "url", "application/x-mswinurl"},

    {"public.source-code", "public.plain-text", "", ""},
    {"public.script", "public.source-code", "", ""},
    {"public.c-source", "public.source-code", "c", "text/x-csrc"},
    {"public.c-header", "public.source-code", "h", "text/x-chdr"},
    {"public.c-plus-plus-source", "public.source-code", "cpp cc cxx cp", "text/x-c++src"},
    {"public.c-plus-plus-header", "public.source-code", "hpp hh hxx", "text/x-c++hdr"},
    {"public.python-script", "public.script", "py", "text/x-python"},
    {"public.shell-script", "public.script", "sh command", "application/x-sh text/x-shellscript"},
    {"public.perl-script", "public.script", "pl pm", "text/x-perl"},
    {"public.php-script", "public.script", "php", "text/php application/x-php"},
    {"com.netscape.javascript-source", "public.source-code", "js mjs",
        "text/javascript application/javascript application/x-javascript"},

    {"public.image", "public.data public.content", "", ""},
    {"public.jpeg", "public.image", "jpeg jpg jpe", "image/jpeg image/jpg image/pjpeg"},
    {"public.jpeg-2000", "public.image", "jp2 jpf jpx j2k", "image/jp2 image/jpeg2000"},
    {"public.png", "public.image", "png", "image/png"},
    {"com.compuserve.gif", "public.image", "gif", "image/gif"},
    {"public.tiff", "public.image", "tiff tif", "image/tiff"},
    {"com.microsoft.bmp", "public.image", "bmp dib", "image/bmp image/x-ms-bmp"},
    {"com.microsoft.ico", "public.image", "ico", "image/vnd.microsoft.icon image/x-icon"},
    {"org.webmproject.webp", "public.image", "webp", "image/webp"},
    {"public.heic", "public.heif-standard", "heic", "image/heic"},
    {"public.heif", "public.heif-standard", "heif", "image/heif"},
    {"public.heif-standard", "public.image", "", ""},
    {"public.avif", "public.image", "avif", "image/avif"},
    {"public.svg-image", "public.image public.xml", "svg svgz", "image/svg+xml"},
    {"public.camera-raw-image", "public.image", "raw", ""},
    {"com.adobe.raw-image", "public.camera-raw-image", "dng", "image/x-adobe-dng"},
    {"com.adobe.photoshop-image", "public.image", "psd", "image/vnd.adobe.photoshop image/x-photoshop"},

    {"public.audiovisual-content", "public.data public.content", "", ""},
    {"public.audio", "public.audiovisual-content", "", ""},
    {"public.mpeg-4-audio", "public.audio", "m4a", "audio/mp4 audio/x-m4a audio/m4a"},
    {"com.apple.protected-mpeg-4-audio", "public.audio", "m4p", "audio/x-m4p"},
    {"com.apple.protected-mpeg-4-audio-b", "public.audio", "m4b", "audio/x-m4b"},
    {"com.apple.mpeg-4-ringtone", "public.audio", "m4r", "audio/x-m4r"},
    {"public.mp3", "public.audio", "mp3 mpga",
        "audio/mpeg audio/mpeg3 audio/mpg audio/mp3 audio/x-mpeg audio/x-mp3"},
    {"public.mp2", "public.audio", "mp2 m2a", "audio/mp2"},
    {"com.microsoft.waveform-audio", "public.audio", "wav wave bwf",
        "audio/vnd.wave audio/wav audio/wave audio/x-wav"},
    {"public.aac-audio", "public.audio", "aac adts", "audio/aac audio/aacp audio/x-aac"},
    {"public.ac3-audio", "public.audio", "ac3", "audio/ac3"},
    {"public.enhanced-ac3-audio", "public.audio", "eac3 ec3", "audio/eac3"},
    {"public.aiff-audio", "public.audio", "aiff aif", "audio/aiff audio/x-aiff"},
    {"public.aifc-audio", "public.audio", "aifc", ""},
    {"com.apple.coreaudio-format", "public.audio", "caf", "audio/x-caf"},
    {"org.xiph.flac", "public.audio", "flac", "audio/flac audio/x-flac"},
    {"org.xiph.ogg-audio", "public.audio", "ogg oga", "audio/ogg application/ogg"},
    {"org.xiph.opus", "public.audio", "opus", "audio/opus"},
    {"public.ulaw-audio", "public.audio", "au ulw snd", "audio/basic audio/au"},
    {"org.3gpp.adaptive-multi-rate-audio", "public.audio", "amr", "audio/amr"},
    {"public.midi-audio", "public.audio", "midi mid kar", "audio/midi audio/x-midi"},
    {"com.microsoft.windows-media-wma", "public.audio", "wma", "audio/x-ms-wma"},
    {"public.m3u-playlist", "public.text", "m3u", "audio/mpegurl audio/x-mpegurl"},

    {"public.movie", "public.audiovisual-content", "", ""},
    {"public.video", "public.movie", "", ""},
    {"public.mpeg-4", "public.movie", "mp4 mpg4", "video/mp4"},
    {"com.apple.m4v-video", "public.movie", "m4v", "video/x-m4v"},
    {"com.apple.quicktime-movie", "public.movie", "mov qt", "video/quicktime"},
    {"public.mpeg", "public.movie", "mpg mpeg mpe m75", "video/mpeg video/mpg"},
    {"public.mpeg-2-transport-stream", "public.movie", "ts m2ts mts", "video/mp2t"},
    {"public.avi", "public.movie", "avi", "video/avi video/x-msvideo video/msvideo"},
    {"public.3gpp", "public.movie", "3gp 3gpp", "video/3gpp audio/3gpp"},
    {"public.3gpp2", "public.movie", "3g2 3gp2", "video/3gpp2 audio/3gpp2"},
    {"org.matroska.mkv", "public.movie", "mkv", "video/x-matroska"},
    {"org.webmproject.webm", "public.movie", "webm", "video/webm"},
    {"com.microsoft.windows-media-wmv", "public.movie", "wmv", "video/x-ms-wmv"},

    {"com.adobe.pdf", "public.data public.composite-content", "pdf", "application/pdf"},
    {"com.adobe.postscript", "public.data", "ps", "application/postscript"},
    {"org.idpf.epub-container", "public.data public.composite-content", "epub", "application/epub+zip"},
    {"public.spreadsheet", "public.content", "", ""},
    {"public.presentation", "public.composite-content", "", ""},
    {"com.microsoft.word.doc", "public.data public.composite-content", "doc", "application/msword"},
    {"org.openxmlformats.wordprocessingml.document", "public.data public.composite-content", "docx",
        "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
    {"org.oasis-open.opendocument.text", "public.data public.composite-content", "odt",
        "application/vnd.oasis.opendocument.text"},
    {"com.microsoft.excel.xls", "public.data public.spreadsheet", "xls", "application/vnd.ms-excel"},
    {"org.openxmlformats.spreadsheetml.sheet", "public.data public.spreadsheet", "xlsx",
        "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"},
    {"org.oasis-open.opendocument.spreadsheet", "public.data public.spreadsheet", "ods",
        "application/vnd.oasis.opendocument.spreadsheet"},
    {"com.microsoft.powerpoint.ppt", "public.data public.presentation", "ppt",
        "application/vnd.ms-powerpoint"},
    {"org.openxmlformats.presentationml.presentation", "public.data public.presentation", "pptx",
        "application/vnd.openxmlformats-officedocument.presentationml.presentation"},
    {"org.oasis-open.opendocument.presentation", "public.data public.presentation", "odp",
        "application/vnd.oasis.opendocument.presentation"},
    {"com.apple.iwork.pages.pages", "public.data public.composite-content", "pages",
        "application/vnd.apple.pages application/x-iwork-pages-sffpages"},
    {"com.apple.iwork.numbers.numbers", "public.data public.spreadsheet", "numbers",
        "application/vnd.apple.numbers application/x-iwork-numbers-sffnumbers"},
    {"com.apple.iwork.keynote.key", "public.data public.presentation", "key",
        "application/vnd.apple.keynote application/x-iwork-keynote-sffkey"},

    {"public.zip-archive", "public.data public.archive", "zip",
        "application/zip application/x-zip-compressed"},
    {"com.rarlab.rar-archive", "public.data public.archive", "rar",
        "application/vnd.rar application/x-rar-compressed"},
    {"org.7-zip.7-zip-archive", "public.data public.archive", "7z", "application/x-7z-compressed"},
    {"public.tar-archive", "public.data public.archive", "tar", "application/x-tar"},
    {"org.gnu.gnu-zip-archive", "public.data public.archive", "gz gzip",
        "application/gzip application/x-gzip"},
    {"org.gnu.gnu-zip-tar-archive", "org.gnu.gnu-zip-archive", "tgz", ""},
    {"public.bzip2-archive", "public.data public.archive", "bz2 bzip2", "application/x-bzip2"},
    {"org.tukaani.xz-archive", "public.data public.archive", "xz", "application/x-xz"},
    {"public.iso-image", "public.data", "iso", "application/x-iso9660-image"},
    {"public.truetype-ttf-font", "public.data public.font", "ttf", "font/ttf"},
    {"public.opentype-font", "public.data public.font", "otf", "font/otf"},
    {"org.w3.woff", "public.data public.font", "woff", "font/woff"},
    {"org.w3.woff2", "public.data public.font", "woff2", "font/woff2"},
    {"public.x509-certificate", "public.data", "cer crt der", "application/x-x509-ca-cert"},
    {"com.rsa.pkcs-12", "public.data", "p12 pfx", "application/x-pkcs12"},
};

struct Entry {
    QString type;
    QStringList conformsTo, extensions, mimeTypes;
};

struct Registry {
    QHash<QString, Entry> types;
    QHash<QString, QStringList> byExtension;
    QHash<QString, QString> byMimeType;

    Registry() {
        const auto words = [](const char *text) {
            return QString::fromLatin1(text).split(u' ', Qt::SkipEmptyParts);
        };
        for (const Row &row : rows) {
            const Entry entry{QString::fromLatin1(row.type), words(row.conformsTo), words(row.extensions),
                words(row.mimeTypes)};
            types.insert(entry.type.toLower(), entry);
            for (const QString &extension : entry.extensions)
                byExtension[extension] += entry.type;
            for (const QString &mimeType : entry.mimeTypes)
                if (!byMimeType.contains(mimeType))
                    byMimeType.insert(mimeType, entry.type);
        }
    }
};

const Registry &registry() {
    static const Registry registry;
    return registry;
}

Entry entryOf(const QString &type) {
    return registry().types.value(type.toLower());
}
} // namespace

QString TypeRegistry::typeForExtension(const QString &extension) {
    return typesForExtension(extension).value(0);
}

QStringList TypeRegistry::typesForExtension(const QString &extension) {
    return registry().byExtension.value(extension.toLower());
}

QString TypeRegistry::preferredExtension(const QString &type) {
    return entryOf(type).extensions.value(0);
}

QStringList TypeRegistry::extensionsForType(const QString &type) {
    return entryOf(type).extensions;
}

QString TypeRegistry::preferredMimeType(const QString &type) {
    return entryOf(type).mimeTypes.value(0);
}

QString TypeRegistry::typeForMimeType(const QString &mimeType) {
    const QString given = mimeType.toLower().remove(u' ');
    const QString exact = registry().byMimeType.value(given);
    return exact.isNull() ? registry().byMimeType.value(given.section(u';', 0, 0)) : exact;
}

QStringList TypeRegistry::typeTree(const QString &type) {
    QStringList tree = {type};
    for (qsizetype index = 0; index < tree.size(); ++index) {
        for (const QString &parent : entryOf(tree.at(index)).conformsTo) {
            if (!tree.contains(parent))
                tree.append(parent);
        }
    }
    return tree;
}

bool TypeRegistry::conforms(const QString &type, const QString &general) {
    return !type.isEmpty() && !general.isEmpty() && typeTree(type).contains(general, Qt::CaseInsensitive);
}
