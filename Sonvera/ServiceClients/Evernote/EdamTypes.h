#pragma once

#include "Sonvera/ServiceClients/Evernote/ThriftType.h"

/// The records of the note service's published interface, version 1.22, and the one newer field that tells
/// when to come again. The service ignores what it doesn't know, but newer fields that were left out when a
/// record came would be lost if it went back as the whole.
namespace Edam {
using namespace Thrift;

inline constexpr int majorVersion = 1, minorVersion = 22;

inline constexpr ThriftField publishingFields[] = {
    {1, "uri", &text}, {2, "order", &int32}, {3, "ascending", &boolean}, {4, "publicDescription", &text}};
inline constexpr ThriftType publishing = record(publishingFields);

inline constexpr ThriftField sharedNotebookFields[] = {{1, "id", &int64}, {2, "userId", &int32},
    {3, "notebookGuid", &text}, {4, "email", &text}, {5, "notebookModifiable", &boolean},
    {6, "requireLogin", &boolean}, {7, "serviceCreated", &int64}, {10, "serviceUpdated", &int64},
    {8, "shareKey", &text}, {9, "username", &text}};
inline constexpr ThriftType sharedNotebook = record(sharedNotebookFields);

inline constexpr ThriftType int64s = listOf(int64);
inline constexpr ThriftType sharedNotebooks = listOf(sharedNotebook);
inline constexpr ThriftField notebookFields[] = {{1, "guid", &text}, {2, "name", &text},
    {5, "updateSequenceNum", &int32}, {6, "defaultNotebook", &boolean}, {7, "serviceCreated", &int64},
    {8, "serviceUpdated", &int64}, {10, "publishing", &publishing}, {11, "published", &boolean},
    {12, "stack", &text}, {13, "sharedNotebookIds", &int64s}, {14, "sharedNotebooks", &sharedNotebooks}};
inline constexpr ThriftType notebook = record(notebookFields);

inline constexpr ThriftField tagFields[] = {
    {1, "guid", &text}, {2, "name", &text}, {3, "parentGuid", &text}, {4, "updateSequenceNum", &int32}};
inline constexpr ThriftType tag = record(tagFields);

inline constexpr ThriftType textSet = setOf(text);
inline constexpr ThriftField lazyMapFields[] = {{1, "keysOnly", &textSet}, {2, "fullMap", &textMap}};
inline constexpr ThriftType lazyMap = record(lazyMapFields);

inline constexpr ThriftField noteAttributesFields[] = {{1, "subjectDate", &int64}, {10, "latitude", &real},
    {11, "longitude", &real}, {12, "altitude", &real}, {13, "author", &text}, {14, "source", &text},
    {15, "sourceURL", &text}, {16, "sourceApplication", &text}, {17, "shareDate", &int64},
    {21, "placeName", &text}, {22, "contentClass", &text}, {23, "applicationData", &lazyMap},
    {24, "lastEditedBy", &text}};
inline constexpr ThriftType noteAttributes = record(noteAttributesFields);

inline constexpr ThriftType texts = listOf(text);
inline constexpr ThriftField noteMetadataFields[] = {{1, "guid", &text, true}, {2, "title", &text},
    {5, "contentLength", &int32}, {6, "created", &int64}, {7, "updated", &int64},
    {10, "updateSequenceNum", &int32}, {11, "notebookGuid", &text}, {12, "tagGuids", &texts},
    {14, "attributes", &noteAttributes}, {20, "largestResourceMime", &text},
    {21, "largestResourceSize", &int32}};
inline constexpr ThriftType noteMetadata = record(noteMetadataFields);

inline constexpr ThriftType noteMetadataList = listOf(noteMetadata);
inline constexpr ThriftField notesMetadataListFields[] = {{1, "startIndex", &int32, true},
    {2, "totalNotes", &int32, true}, {3, "notes", &noteMetadataList, true}, {4, "stoppedWords", &texts},
    {5, "searchedWords", &texts}, {6, "updateCount", &int32}};
inline constexpr ThriftType notesMetadataList = record(notesMetadataListFields);

inline constexpr ThriftField noteFilterFields[] = {{1, "order", &int32}, {2, "ascending", &boolean},
    {3, "words", &text}, {4, "notebookGuid", &text}, {5, "tagGuids", &texts}, {6, "timeZone", &text},
    {7, "inactive", &boolean}};
inline constexpr ThriftType noteFilter = record(noteFilterFields);

inline constexpr ThriftField notesMetadataResultSpecFields[] = {{2, "includeTitle", &boolean},
    {5, "includeContentLength", &boolean}, {6, "includeCreated", &boolean}, {7, "includeUpdated", &boolean},
    {10, "includeUpdateSequenceNum", &boolean}, {11, "includeNotebookGuid", &boolean},
    {12, "includeTagGuids", &boolean}, {14, "includeAttributes", &boolean},
    {20, "includeLargestResourceMime", &boolean}, {21, "includeLargestResourceSize", &boolean}};
inline constexpr ThriftType notesMetadataResultSpec = record(notesMetadataResultSpecFields);

inline constexpr ThriftField contentsFields[] = {
    {1, "bodyHash", &data}, {2, "size", &int32}, {3, "body", &data}};
inline constexpr ThriftType contents = record(contentsFields);

inline constexpr ThriftField resourceAttributesFields[] = {{1, "sourceURL", &text}, {2, "timestamp", &int64},
    {3, "latitude", &real}, {4, "longitude", &real}, {5, "altitude", &real}, {6, "cameraMake", &text},
    {7, "cameraModel", &text}, {8, "clientWillIndex", &boolean}, {9, "recoType", &text},
    {10, "fileName", &text}, {11, "attachment", &boolean}, {12, "applicationData", &lazyMap}};
inline constexpr ThriftType resourceAttributes = record(resourceAttributesFields);

inline constexpr ThriftField resourceFields[] = {{1, "guid", &text}, {2, "noteGuid", &text},
    {3, "data", &contents}, {4, "mime", &text}, {5, "width", &int16}, {6, "height", &int16},
    {7, "duration", &int16}, {8, "active", &boolean}, {9, "recognition", &contents},
    {11, "attributes", &resourceAttributes}, {12, "updateSequenceNum", &int32},
    {13, "alternateData", &contents}};
inline constexpr ThriftType resource = record(resourceFields);

inline constexpr ThriftType resources = listOf(resource);
inline constexpr ThriftField noteFields[] = {{1, "guid", &text}, {2, "title", &text}, {3, "content", &text},
    {4, "contentHash", &data}, {5, "contentLength", &int32}, {6, "created", &int64}, {7, "updated", &int64},
    {8, "deleted", &int64}, {9, "active", &boolean}, {10, "updateSequenceNum", &int32},
    {11, "notebookGuid", &text}, {12, "tagGuids", &texts}, {13, "resources", &resources},
    {14, "attributes", &noteAttributes}, {15, "tagNames", &texts}};
inline constexpr ThriftType note = record(noteFields);

inline constexpr ThriftField userExceptionFields[] = {
    {1, "errorCode", &int32, true}, {2, "parameter", &text}};
inline constexpr ThriftType userException = record(userExceptionFields);

inline constexpr ThriftField systemExceptionFields[] = {
    {1, "errorCode", &int32, true}, {2, "message", &text}, {3, "rateLimitDuration", &int32}};
inline constexpr ThriftType systemException = record(systemExceptionFields);

inline constexpr ThriftField notFoundExceptionFields[] = {{1, "identifier", &text}, {2, "key", &text}};
inline constexpr ThriftType notFoundException = record(notFoundExceptionFields);

inline constexpr ThriftType notebooks = listOf(notebook), tags = listOf(tag);
} // namespace Edam
