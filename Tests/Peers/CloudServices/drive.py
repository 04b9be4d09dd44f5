"""Google Drive, version 3."""
import hashlib, json, re, time

from service import Refusal, Tokens, contents, size_of

FOLDER = "application/vnd.google-apps.folder"
NATIVE = "application/vnd.google-apps."
STEP = 262144
# What is answered unless the request names fields.
STANDARD = "kind, id, name, mimeType"
WRITABLE = "name mimeType modifiedTime trashed description starred properties appProperties"
ONCE = " id parents createdTime"
TOKEN = re.compile(r"\s*('(?:\\.|[^'\\])*'|[()]|!=|=|[A-Za-z]+)")


def refusal(status, reason, message):
    return Refusal(status, {"error": {"code": status, "message": message,
        "errors": [{"domain": "global", "reason": reason, "message": message}]}})


def invalid(name):
    return refusal(400, "invalid", f"Invalid Value: {name}")


class Query:
    """What "q" asks for: a condition for items."""

    def __init__(self, service, text):
        self.service, self.parts, place = service, [], 0
        text = text.rstrip()
        while place < len(text):
            match = TOKEN.match(text, place)
            if not match:
                raise invalid("q")
            self.parts.append(match[1])
            place = match.end()
        self.condition = self.either()
        if self.parts:
            raise invalid("q")

    def take(self):
        if not self.parts:
            raise invalid("q")
        return self.parts.pop(0)

    def joined(self, word, read, join):
        conditions = [read()]
        while self.parts and self.parts[0] == word:
            self.take()
            conditions.append(read())
        return lambda item: join(condition(item) for condition in conditions)

    def either(self):
        return self.joined("or", lambda: self.joined("and", self.single, all), any)

    def text(self):
        part = self.take()
        if not part.startswith("'"):
            raise invalid("q")
        return re.sub(r"\\(.)", r"\1", part[1:-1])

    def single(self):
        if not self.parts:
            raise invalid("q")
        if self.parts[0].startswith("'"):
            folder = self.service.find(self.text())["id"]
            if [self.take(), self.take()] != ["in", "parents"]:
                raise invalid("q")
            return lambda item: folder in item["parents"]
        name = self.take()
        if name == "not":
            condition = self.single()
            return lambda item: not condition(item)
        if name == "(":
            condition = self.either()
            if self.take() != ")":
                raise invalid("q")
            return condition
        operator = self.take()
        if name == "trashed" and operator in ("=", "!="):
            wanted = (self.take() == "true") == (operator == "=")
            return lambda item: self.service.is_trashed(item) == wanted
        value = self.text()
        if name in ("name", "mimeType") and operator == "=":
            return lambda item: item[name] == value
        if name in ("name", "mimeType") and operator == "!=":
            return lambda item: item[name] != value
        if name == "mimeType" and operator == "contains":
            return lambda item: item[name].startswith(value)
        if name == "name" and operator == "contains":
            beginning = re.compile(r"(?<!\w)" + re.escape(value), re.IGNORECASE)
            return lambda item: beginning.search(item["name"])
        if name == "fullText" and operator == "contains":
            words = re.compile(r"(?<!\w)" + re.escape(value) + r"(?!\w)", re.IGNORECASE)
            return lambda item: words.search(item["name"]) or \
                words.search(b"".join(item["pieces"]).decode(errors="replace"))
        raise invalid("q")


def read_fields(text):
    """ "a, b(c)" as {"a": None, "b": {"c": None}}."""
    parts = re.findall(r"[\w*]+|[(),/]", text)

    def group():
        fields = {}
        while parts and parts[0] != ")":
            name = parts.pop(0)
            if not re.fullmatch(r"[\w*]+", name):
                raise invalid("fields")
            fields[name] = None
            if parts and parts[0] == "(":
                parts.pop(0)
                fields[name] = group()
                if not parts or parts.pop(0) != ")":
                    raise invalid("fields")
            if parts and parts[0] == ",":
                parts.pop(0)
        return fields
    return group()


def content_fields(item, pieces):
    """What items have that aren't the service's own documents."""
    if item["mimeType"].startswith(NATIVE):
        return {}
    digest = hashlib.md5()
    for piece in pieces:
        digest.update(piece)
    return {"pieces": pieces, "size": str(size_of(pieces)), "md5Checksum": digest.hexdigest()}


def chosen(value, fields):
    if fields is None or "*" in fields:
        return value
    if isinstance(value, list):
        return [chosen(one, fields) for one in value]
    return {name: chosen(value[name], inner) for name, inner in fields.items() if name in value}


class Service:
    hosts = ("www.googleapis.com", "oauth2.googleapis.com", "accounts.google.com", "openidconnect.googleapis.com")
    page_size = 1000

    def __init__(self):
        self.tokens = Tokens(lasts=3599, says=lambda user, scope: {"scope": scope})
        self.count = 0
        self.items = {}
        self.sessions = {}
        self.cursors = {}
        self.root = self.new_item({"name": "My Drive", "mimeType": FOLDER}, (), [])["id"]

    def answer(self, request):
        if request.host == "accounts.google.com" and request.path == "/o/oauth2/v2/auth":
            if not re.match(r"http://(127\.0\.0\.1|localhost)\b", request.query.get("redirect_uri", "")):
                return 400, {}, "Error 400: invalid_request"
            return self.tokens.authorize(request)
        if request.host == "oauth2.googleapis.com" and request.path == "/token":
            return self.tokens.token(request)
        if request.host == "oauth2.googleapis.com" and request.path == "/revoke":
            self.tokens.revoke()
            return 200, {}, {}
        if "upload_id" in request.query and request.path.startswith("/upload/drive/v3/files"):
            # Whoever knows the address may.
            return self.upload_piece(request)
        if not self.tokens.knows(request):
            raise refusal(401, "authError", "Invalid Credentials")
        if request.host == "openidconnect.googleapis.com" and request.path == "/v1/userinfo":
            return 200, {}, {"sub": "1", "name": "Ann", "email": "ann@example.com", "email_verified": True}
        if request.host != "www.googleapis.com":
            return 404, {}, "Not Found"
        if request.path == "/drive/v3/about":
            return 200, {}, {"storageQuota": {"limit": "16106127360", "usage": "0"}, "user": {"displayName": "Ann"}}
        if match := re.fullmatch(r"/upload/drive/v3/files(?:/([^/]+))?", request.path):
            return self.begin_upload(request, match[1])
        match = re.fullmatch(r"/drive/v3/files(?:/([^/]+)(?:/(copy|export))?)?", request.path)
        routes = {("GET", False, None): self.list, ("POST", False, None): self.create, ("GET", True, None): self.get,
            ("PATCH", True, None): self.update, ("DELETE", True, None): self.delete, ("POST", True, "copy"): self.copy,
            ("GET", True, "export"): self.export}
        route = match and routes.get((request.method, match[1] is not None, match[2]))
        if not route:
            return 404, {}, "Not Found"
        return route(request, *([self.find(match[1])] if match[1] else []))

    def find(self, identifier):
        item = self.items.get(self.root if identifier == "root" else identifier)
        if not item:
            raise refusal(404, "notFound", f"File not found: {identifier}.")
        return item

    def is_trashed(self, item):
        return item["trashed"] or any(self.is_trashed(self.items[parent]) for parent in item["parents"])

    def now(self):
        return time.strftime("%Y-%m-%dT%H:%M:%S.000Z", time.gmtime())

    def folder(self, identifier):
        folder = self.find(identifier)
        if folder["mimeType"] != FOLDER:
            raise refusal(403, "parentNotAFolder", "The specified parent is not a folder.")
        return folder["id"]

    def new_item(self, resource, pieces, parents):
        self.count += 1
        item = {"kind": "drive#file", "id": f"1item{self.count:04}", "name": "Untitled", "parents": parents,
            "mimeType": "application/octet-stream", "createdTime": self.now(), "modifiedTime": self.now(),
            "trashed": False, "version": str(self.count), **resource, "pieces": ()}
        item.update(content_fields(item, pieces))
        self.items[item["id"]] = item
        return item

    def read(self, body, names):
        resource = json.loads(body) if body else {}
        for name, value in resource.items():
            if name not in names.split():
                raise refusal(403, "fieldNotWritable", f"{name}: a field that is not directly writable")
            if name.endswith("Time") and not re.fullmatch(r"\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?(Z|[+-]\d\d:\d\d)", value):
                raise invalid(name)
        return resource

    def whole(self, item):
        shown = {name: value for name, value in item.items() if name != "pieces" and value != []}
        return {**shown, "trashed": self.is_trashed(item)}

    def shown(self, item, request):
        return chosen(self.whole(item), read_fields(request.query.get("fields", STANDARD)))

    def make(self, resource, pieces):
        parents = [self.folder(parent) for parent in resource.pop("parents", None) or ["root"]]
        if len(parents) > 1:
            raise refusal(403, "teamDrivesParentLimit", "A file must have exactly one parent.")
        return self.new_item(resource, pieces, parents)

    def change(self, item, resource, pieces=None):
        self.count += 1
        item.update({"modifiedTime": self.now(), **resource, "version": str(self.count)})
        if pieces is not None:
            item.update(content_fields(item, pieces))
        return item

    def get(self, request, item):
        if request.query.get("alt") != "media":
            return 200, {}, self.shown(item, request)
        if item["mimeType"].startswith(NATIVE):
            raise refusal(403, "fileNotDownloadable", "Only files with binary content can be directly downloaded.")
        return contents(request, item["pieces"])

    def export(self, request, item):
        kind, wanted = item["mimeType"].removeprefix(NATIVE), request.query.get("mimeType", "")
        kinds = {"document": "wordprocessingml", "presentation": "presentationml", "spreadsheet": "spreadsheetml"}
        if wanted != "application/pdf" and not (kind in kinds and kinds[kind] in wanted) or kind == item["mimeType"]:
            raise refusal(403, "fileNotExportable", "Export only supports Docs Editors files.")
        return 200, {"Content-Type": wanted}, f"{kind} as {wanted}".encode()

    def create(self, request):
        return 200, {}, self.shown(self.make(self.read(request.body, WRITABLE + ONCE), ()), request)

    def copy(self, request, item):
        if item["mimeType"] == FOLDER:
            raise refusal(403, "cannotCopyFile", "This file cannot be copied by the user.")
        values = {name: item[name] for name in ("name", "mimeType", "parents")}
        return 200, {}, self.shown(self.make({**values, **self.read(request.body, WRITABLE + ONCE)}, item["pieces"]),
            request)

    def update(self, request, item):
        resource = self.read(request.body, WRITABLE)
        given = {name: [self.find(one)["id"] for one in request.query.get(name, "").split(",") if one]
            for name in ("addParents", "removeParents")}
        parents = [one for one in item["parents"] if one not in given["removeParents"]]
        parents += [self.folder(one) for one in given["addParents"] if one not in parents]
        if len(parents) != len(item["parents"]):
            raise refusal(403, "cannotAddParent", "Changing the number of parents is not allowed.")
        above = parents
        while above:
            if item["id"] in above:
                raise refusal(403, "invalid", "A folder can't lie in itself.")
            above = [parent for one in above for parent in self.items[one]["parents"]]
        item["parents"] = parents
        return 200, {}, self.shown(self.change(item, resource), request)

    def delete(self, request, item):
        if item["id"] == self.root:
            raise refusal(403, "insufficientFilePermissions", "The root can't be deleted.")
        for inner in [one for one in self.items.values() if item["id"] in one["parents"]]:
            self.delete(request, inner)
        self.items.pop(item["id"], None)
        return 204, {}, b""

    def list(self, request):
        query = request.query
        size = int(query.get("pageSize", 100))
        if not 1 <= size <= 1000:
            raise invalid("pageSize")
        if "orderBy" in query and "fullText" in query.get("q", ""):
            raise refusal(403, "forbidden", "Sorting is not supported for queries with fullText terms.")
        if token := query.get("pageToken"):
            if token not in self.cursors:
                raise invalid("pageToken")
            found = self.cursors[token]
        else:
            condition = Query(self, query["q"]).condition if query.get("q") else lambda item: True
            found = [item for item in self.items.values() if item["parents"] and condition(item)]
            if "name" in query.get("orderBy", ""):
                found.sort(key=lambda item: item["name"].lower())
        size = min(size, self.page_size)
        answer = {"kind": "drive#fileList", "incompleteSearch": False}
        if found[size:]:
            self.count += 1
            answer["nextPageToken"] = f"p{self.count}"
            self.cursors[answer["nextPageToken"]] = found[size:]
        fields = read_fields(query.get("fields", f"nextPageToken, kind, incompleteSearch, files({STANDARD})"))
        answer["files"] = [self.whole(item) for item in found[:size]]
        return 200, {}, chosen(answer, fields)

    def begin_upload(self, request, identifier):
        if request.method != ("PATCH" if identifier else "POST"):
            return 404, {}, "Not Found"
        item = self.find(identifier) if identifier else None
        if item and item["mimeType"].startswith(NATIVE):
            raise refusal(403, "fileNotUploadable", "The file has no content that could be replaced.")
        names = WRITABLE if item else WRITABLE + ONCE
        kind = request.query.get("uploadType")
        if kind == "multipart":
            boundary = re.search(r'boundary="?([^";]+)', request.headers["Content-Type"])[1].encode()
            resource, content = [part.partition(b"\r\n\r\n")[2] for part in
                (b"\r\n" + request.body).split(b"\r\n--" + boundary)[1:3]]
            return 200, {}, self.shown(self.finish(item, self.read(resource, names), (content,)), request)
        if kind != "resumable":
            raise invalid("uploadType")
        resource = self.read(request.body, names)
        for parent in resource.get("parents", []):
            self.folder(parent)
        if "X-Upload-Content-Type" in request.headers:
            resource.setdefault("mimeType", request.headers["X-Upload-Content-Type"])
        self.count += 1
        self.sessions[f"s{self.count}"] = {"item": item, "resource": resource, "pieces": (), "made": None,
            "size": request.headers.get("X-Upload-Content-Length"), "fields": request.query.get("fields", STANDARD)}
        address = request.address(request.host, f"{request.encoded_path}?uploadType=resumable&upload_id=s{self.count}")
        return 200, {"Location": address}, b""

    def finish(self, item, resource, pieces):
        return self.change(item, resource, pieces) if item else self.make(resource, pieces)

    def upload_piece(self, request):
        session = self.sessions.get(request.query["upload_id"])
        if not session:
            raise refusal(404, "notFound", "The upload has ended")
        request.query["fields"] = session["fields"]
        arrived, size = size_of(session["pieces"]), len(request.body)
        stretch = request.headers.get("Content-Range", f"bytes 0-{size - 1}/{size}" if size else "bytes */0")
        match = re.fullmatch(r"bytes (?:(\d+)-(\d+)|\*)/(\d+|\*)", stretch)
        total = match and match[3]
        if not match or session["size"] not in (None, total) and total != "*":
            raise refusal(400, "badRequest", "Failed to parse Content-Range header.")
        if not session["made"] and match[1]:
            first, last = int(match[1]), int(match[2])
            is_last = total == str(last + 1)
            if last + 1 - first != size or first > arrived or not is_last and size % STEP:
                raise refusal(400, "badRequest", "The piece doesn't fit")
            session["pieces"] += (request.body[arrived - first:],)
            arrived = size_of(session["pieces"])
        if not session["made"] and total == str(arrived):
            session["made"] = self.finish(session["item"], session["resource"], session["pieces"])
        if session["made"]:
            return 200, {}, self.shown(session["made"], request)
        return 308, {"Range": f"bytes=0-{arrived - 1}"} if arrived else {}, b""
