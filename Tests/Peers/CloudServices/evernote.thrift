// The note service's published interface, as far as it is used: version 1.22, with a few fields that the service has
// added since ("newer").
namespace py edam

typedef string Guid
typedef i64 Timestamp  // milliseconds since 1970

enum NoteSortOrder {
  CREATED = 1,
  UPDATED = 2,
  RELEVANCE = 3,
  UPDATE_SEQUENCE_NUMBER = 4,
  TITLE = 5,
}

enum EDAMErrorCode {
  UNKNOWN = 1,
  BAD_DATA_FORMAT = 2,
  PERMISSION_DENIED = 3,
  INTERNAL_ERROR = 4,
  DATA_REQUIRED = 5,
  LIMIT_REACHED = 6,
  QUOTA_REACHED = 7,
  INVALID_AUTH = 8,
  AUTH_EXPIRED = 9,
  DATA_CONFLICT = 10,
  ENML_VALIDATION = 11,
  SHARD_UNAVAILABLE = 12,
  LEN_TOO_SHORT = 13,
  LEN_TOO_LONG = 14,
  TOO_FEW = 15,
  TOO_MANY = 16,
  UNSUPPORTED_OPERATION = 17,
  TAKEN_DOWN = 18,
  RATE_LIMIT_REACHED = 19,
  BUSINESS_SECURITY_LOGIN_REQUIRED = 20,
  DEVICE_LIMIT_REACHED = 21,
  OPENID_ALREADY_TAKEN = 22,
  INVALID_OPENID_TOKEN = 23,
  USER_NOT_ASSOCIATED = 24,
  USER_NOT_REGISTERED = 25,
  USER_ALREADY_ASSOCIATED = 26,
  ACCOUNT_CLEAR = 27,
  SSO_AUTHENTICATION_REQUIRED = 28,
}

struct Publishing {
  1: optional string uri,
  2: optional NoteSortOrder order,
  3: optional bool ascending,
  4: optional string publicDescription,
}

struct SharedNotebook {
  1: optional i64 id,
  2: optional i32 userId,
  3: optional string notebookGuid,
  4: optional string email,
  5: optional bool notebookModifiable,
  6: optional bool requireLogin,
  7: optional Timestamp serviceCreated,
  10: optional Timestamp serviceUpdated,
  8: optional string shareKey,
  9: optional string username,
}

struct Notebook {
  1: optional Guid guid,
  2: optional string name,
  5: optional i32 updateSequenceNum,
  6: optional bool defaultNotebook,
  7: optional Timestamp serviceCreated,
  8: optional Timestamp serviceUpdated,
  10: optional Publishing publishing,
  11: optional bool published,
  12: optional string stack,
  13: optional list<i64> sharedNotebookIds,
  14: optional list<SharedNotebook> sharedNotebooks,
}

struct Tag {
  1: optional Guid guid,
  2: optional string name,
  3: optional Guid parentGuid,
  4: optional i32 updateSequenceNum,
}

struct LazyMap {
  1: optional set<string> keysOnly,
  2: optional map<string,string> fullMap,
}

struct NoteAttributes {
  1: optional Timestamp subjectDate,
  10: optional double latitude,
  11: optional double longitude,
  12: optional double altitude,
  13: optional string author,
  14: optional string source,
  15: optional string sourceURL,
  16: optional string sourceApplication,
  17: optional Timestamp shareDate,
  21: optional string placeName,
  22: optional string contentClass,
  23: optional LazyMap applicationData,
  24: optional string lastEditedBy,
  18: optional i64 reminderOrder,  // newer
  26: optional map<string,string> classifications,  // newer
  31: optional i32 noteTitleQuality,  // newer
}

struct NoteMetadata {
  1: required Guid guid,
  2: optional string title,
  5: optional i32 contentLength,
  6: optional Timestamp created,
  7: optional Timestamp updated,
  10: optional i32 updateSequenceNum,
  11: optional string notebookGuid,
  12: optional list<Guid> tagGuids,
  14: optional NoteAttributes attributes,
  20: optional string largestResourceMime,
  21: optional i32 largestResourceSize,
}

struct NotesMetadataList {
  1: required i32 startIndex,
  2: required i32 totalNotes,
  3: required list<NoteMetadata> notes,
  4: optional list<string> stoppedWords,
  5: optional list<string> searchedWords,
  6: optional i32 updateCount,
  7: optional binary searchContextBytes,  // newer
}

struct NoteFilter {
  1: optional i32 order,
  2: optional bool ascending,
  3: optional string words,
  4: optional Guid notebookGuid,
  5: optional list<Guid> tagGuids,
  6: optional string timeZone,
  7: optional bool inactive,
}

struct NotesMetadataResultSpec {
  2: optional bool includeTitle,
  5: optional bool includeContentLength,
  6: optional bool includeCreated,
  7: optional bool includeUpdated,
  10: optional bool includeUpdateSequenceNum,
  11: optional bool includeNotebookGuid,
  12: optional bool includeTagGuids,
  14: optional bool includeAttributes,
  20: optional bool includeLargestResourceMime,
  21: optional bool includeLargestResourceSize,
}

struct Data {
  1: optional binary bodyHash,
  2: optional i32 size,
  3: optional binary body,
}

struct ResourceAttributes {
  1: optional string sourceURL,
  2: optional Timestamp timestamp,
  3: optional double latitude,
  4: optional double longitude,
  5: optional double altitude,
  6: optional string cameraMake,
  7: optional string cameraModel,
  8: optional bool clientWillIndex,
  9: optional string recoType,
  10: optional string fileName,
  11: optional bool attachment,
  12: optional LazyMap applicationData,
}

struct Resource {
  1: optional Guid guid,
  2: optional Guid noteGuid,
  3: optional Data data,
  4: optional string mime,
  5: optional i16 width,
  6: optional i16 height,
  7: optional i16 duration,
  8: optional bool active,
  9: optional Data recognition,
  11: optional ResourceAttributes attributes,
  12: optional i32 updateSequenceNum,
  13: optional Data alternateData,
}

struct NoteLimits {  // newer
  1: optional i32 noteResourceCountMax,
  2: optional i64 uploadLimit,
}

struct Note {
  1: optional Guid guid,
  2: optional string title,
  3: optional string content,
  4: optional binary contentHash,
  5: optional i32 contentLength,
  6: optional Timestamp created,
  7: optional Timestamp updated,
  8: optional Timestamp deleted,
  9: optional bool active,
  10: optional i32 updateSequenceNum,
  11: optional string notebookGuid,
  12: optional list<Guid> tagGuids,
  13: optional list<Resource> resources,
  14: optional NoteAttributes attributes,
  15: optional list<string> tagNames,
  18: optional NoteLimits limits,  // newer
}

exception EDAMUserException {
  1: required EDAMErrorCode errorCode,
  2: optional string parameter,
}

exception EDAMSystemException {
  1: required EDAMErrorCode errorCode,
  2: optional string message,
  3: optional i32 rateLimitDuration,  // newer
}

exception EDAMNotFoundException {
  1: optional string identifier,
  2: optional string key,
}

service NoteStore {
  list<Notebook> listNotebooks(1: string authenticationToken)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException),
  Notebook getNotebook(1: string authenticationToken, 2: Guid guid)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  Notebook getDefaultNotebook(1: string authenticationToken)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException),
  Notebook createNotebook(1: string authenticationToken, 2: Notebook notebook)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException),
  i32 updateNotebook(1: string authenticationToken, 2: Notebook notebook)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  i32 expungeNotebook(1: string authenticationToken, 2: Guid guid)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  list<Tag> listTags(1: string authenticationToken)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException),
  Tag getTag(1: string authenticationToken, 2: Guid guid)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  Tag createTag(1: string authenticationToken, 2: Tag tag)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  NotesMetadataList findNotesMetadata(1: string authenticationToken, 2: NoteFilter filter, 3: i32 offset,
      4: i32 maxNotes, 5: NotesMetadataResultSpec resultSpec)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  Note getNote(1: string authenticationToken, 2: Guid guid, 3: bool withContent, 4: bool withResourcesData,
      5: bool withResourcesRecognition, 6: bool withResourcesAlternateData)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  string getNoteContent(1: string authenticationToken, 2: Guid guid)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  Note createNote(1: string authenticationToken, 2: Note note)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  Note updateNote(1: string authenticationToken, 2: Note note)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  i32 deleteNote(1: string authenticationToken, 2: Guid guid)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  Note copyNote(1: string authenticationToken, 2: Guid noteGuid, 3: Guid toNotebookGuid)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  Resource getResource(1: string authenticationToken, 2: Guid guid, 3: bool withData, 4: bool withRecognition,
      5: bool withAttributes, 6: bool withAlternateData)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  i32 updateResource(1: string authenticationToken, 2: Resource resource)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  binary getResourceData(1: string authenticationToken, 2: Guid guid)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
  Resource getResourceByHash(1: string authenticationToken, 2: Guid noteGuid, 3: binary contentHash,
      4: bool withData, 5: bool withRecognition, 6: bool withAlternateData)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException,
      3: EDAMNotFoundException notFoundException),
}

service UserStore {
  bool checkVersion(1: string clientName, 2: i16 edamVersionMajor, 3: i16 edamVersionMinor),
  string getNoteStoreUrl(1: string authenticationToken)
    throws (1: EDAMUserException userException, 2: EDAMSystemException systemException),
}
