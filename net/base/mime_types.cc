#include "net/base/mime_types.h"

#include <algorithm>

#include "net/runtime/strings.h"

namespace net {

namespace {

constexpr size_t kLongestMimeExtension = 65536;

struct MimeTypeRow {
    std::string_view type, extensions;
};

// The first row that has an extension decides.
constexpr MimeTypeRow kMimeTypes[] = {
    {"text/html", "html,htm,shtml,shtm"},
    {"text/css", "css"},
    {"text/xml", "xml"},
    {"image/gif", "gif"},
    {"image/jpeg", "jpeg,jpg"},
    {"image/webp", "webp"},
    {"image/png", "png"},
    {"video/mp4", "mp4,m4v"},
    {"audio/x-m4a", "m4a"},
    {"audio/mp3", "mp3"},
    {"video/ogg", "ogv,ogm"},
    {"audio/ogg", "ogg,oga,opus"},
    {"video/webm", "webm"},
    {"audio/webm", "webm"},
    {"audio/wav", "wav"},
    {"audio/flac", "flac"},
    {"application/xhtml+xml", "xhtml,xht,xhtm"},
    {"application/x-vastel-extension", "vsx"},
    {"multipart/related", "mhtml,mht"},
    // Less certain from here on: a system that keeps a register of types would be asked first.
    {"application/octet-stream", "exe,com,bin"},
    {"application/gzip", "gz"},
    {"application/pdf", "pdf"},
    {"application/postscript", "ps,eps,ai"},
    {"application/javascript", "js"},
    {"application/font-woff", "woff"},
    {"image/bmp", "bmp"},
    {"image/x-icon", "ico"},
    {"image/vnd.microsoft.icon", "ico"},
    {"image/jpeg", "jfif,pjpeg,pjp"},
    {"image/tiff", "tiff,tif"},
    {"image/x-xbitmap", "xbm"},
    {"image/svg+xml", "svg,svgz"},
    {"image/x-png", "png"},
    {"message/rfc822", "eml"},
    {"text/plain", "txt,text"},
    {"text/html", "ehtml"},
    {"application/rss+xml", "rss"},
    {"application/rdf+xml", "rdf"},
    {"text/xml", "xsl,xbl,xslt"},
    {"application/vnd.mozilla.xul+xml", "xul"},
    {"application/x-shockwave-flash", "swf,swl"},
    {"application/pkcs7-mime", "p7m,p7c,p7z"},
    {"application/pkcs7-signature", "p7s"},
    {"application/x-mpegurl", "m3u8"},
};

}  // namespace

bool MimeTypeFromExtension(std::string_view extension, std::string& type) {
    if (extension.size() > kLongestMimeExtension) return false;
    for (const MimeTypeRow& row : kMimeTypes) {
        for (TextTokenizer extensions(row.extensions, ","); extensions.Next();) {
            if (!EqualsIgnoringAsciiCase(extensions.Token(), extension)) continue;
            type = row.type;
            return true;
        }
    }
    return false;
}

bool MimeTypeFromFile(const FilePath& path, std::string& type) {
    const std::string extension = path.GetPathExtension();
    return !extension.empty() && MimeTypeFromExtension(extension.substr(1), type);
}

bool IsHttpToken(std::string_view text) {
    constexpr std::string_view separators = "()<>@,;:\\\"/[]?={}";
    const auto may_stand_in_token = [&](char c) { return c > ' ' && c < 0x7F && separators.find(c) == std::string_view::npos; };
    return !text.empty() && std::all_of(text.begin(), text.end(), may_stand_in_token);
}

bool ParseMimeTypeWithoutParameter(std::string_view text, std::string* top_level_type, std::string* subtype) {
    const auto pieces = SplitTextAtAnyDelimiter(text, "/");
    if (pieces.size() != 2 || !IsHttpToken(pieces[0]) || !IsHttpToken(pieces[1])) return false;
    if (top_level_type) *top_level_type = pieces[0];
    if (subtype) *subtype = pieces[1];
    return true;
}

}  // namespace net
