"""Box, API version 2.0.

Files and folders are numbered apart, so that both kinds have the same numbers.
"""
import base64, email.parser, hashlib, json, re, time

from service import Refusal, Tokens, contents, size_of

API, UPLOAD, ACCOUNT, DOWNLOAD = "api.box.com", "upload.box.com", "account.box.com", "dl.boxcloud.com"
LARGEST_BODY, SMALLEST_SESSION, PART = 50 << 20, 20_000_000, 8 << 20
DATE = r"\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?(Z|[+-]\d\d:\d\d)"
PLACE = {"name", "parent"}
DATES = {"content_created_at", "content_modified_at"}


def refuse(status, code, message="", context=None, headers={}):
    raise Refusal(status, {"type": "error", "status": status, "code": code, "message": message or code,
        "context_info": context or {}, "request_id": "r1"}, headers)


def now():
    return time.strftime("%Y-%m-%dT%H:%M:%S-00:00", time.gmtime())


def digest_of(pieces):
    digest = hashlib.sha1()
    for piece in pieces:
        digest.update(piece)
    return digest


def check(values, names):
    """Others would be ignored, as a misspelt one would be."""
    if unknown := set(values) - names:
        refuse(400, "bad_request", f"Nothing here is called {sorted(unknown)}")
    for name in DATES & set(values):
        if not re.fullmatch(DATE, values[name]):
            refuse(400, "bad_request", f"{name} is no date")
    return values


class Service:
    hosts = (API, UPLOAD, ACCOUNT, DOWNLOAD)
    page_size = 1000

    def __init__(self):
        self.tokens = Tokens(rotates=True, lasts=3600)
        root = {"type": "folder", "id": "0", "name": "All Files", "etag": None, "parent": None, "item_status": "active"}
        self.items = {"files": {}, "folders": {"0": root}}
        self.trash, self.sessions = {}, {}

    # Items

    def find(self, kind, number, may_be_root=True):
        if number == "0" and kind == "folders" and not may_be_root:
            refuse(403, "access_denied_insufficient_permissions", "The root stays as it is")
        return self.items[kind].get(number) or refuse(404, "not_found", "Not Found")

    def inside(self, folder):
        """Folders first, as the service lists them."""
        return [item for kind in ("folders", "files") for item in sorted(self.items[kind].values(), key=lambda one:
            one["name"].lower()) if item["parent"] == folder["id"]]

    def is_inside(self, folder, outer):
        while folder and folder["id"] != outer["id"]:
            folder = self.items["folders"].get(folder["parent"])
        return bool(folder)

    def place(self, values, item=None):
        """The folder and the name that are wanted, if they are free."""
        parent = values.get("parent", {}).get("id", item and item["parent"])
        name = values.get("name") or (item and item["name"]) or refuse(400, "bad_request", "'name' is required")
        folder = self.find("folders", parent or refuse(400, "bad_request", "'parent' is required"))
        if len(name) > 255 or "/" in name or "\\" in name or name in (".", ".."):
            refuse(400, "item_name_invalid", "Item name invalid")
        taken = [one for one in self.inside(folder) if one["name"].lower() == name.lower() and one is not item]
        if taken:
            refuse(409, "item_name_in_use", "Item with the same name already exists", {"conflicts": self.shown(taken[0])})
        return {"parent": folder["id"], "name": name}

    def make(self, kind, place, **values):
        count = len(self.items[kind]) + len(self.trash) + 1
        while str(count) in self.items[kind]:
            count += 1
        time = now()
        item = {"type": kind[:-1], "id": str(count), "etag": "0", "created_at": time, "modified_at": time,
            "content_created_at": time, "content_modified_at": time, "item_status": "active", "description": "", **place,
            **values}
        self.items[kind][item["id"]] = item
        return item

    def path_of(self, item):
        parent = self.items["folders"].get(item["parent"])
        return self.path_of(parent) + [parent] if parent else []

    def shown(self, item, fields=None):
        """All standard fields, or those that are asked for."""
        mini = lambda one: {name: one[name] for name in ("type", "id", "etag", "name")}
        path = self.path_of(item)
        full = {name: value for name, value in item.items() if name not in ("parent", "pieces")}
        full.update(sequence_id=item["etag"], parent=mini(path[-1]) if path else None, trashed_at=None, purged_at=None,
            path_collection={"total_count": len(path), "entries": [mini(one) for one in path]}, shared_link=None)
        # Of folders, the service tells their contents' size after a while.
        full["size"] = size_of(item.get("pieces", ()))
        if fields is None:
            return full
        return {name: full.get(name) for name in {"type", "id", "etag", *fields.split(",")} if name in full}

    def page(self, request, items, usual, most, fields=None):
        query = request.query
        limit = int(query.get("limit", usual))
        offset = int(query.get("offset", 0))
        if limit > most or offset > 300000:
            refuse(400, "bad_request", "limit or offset")
        limit = min(limit, self.page_size)
        fields = query.get("fields", fields)
        place = {"offset": offset, "total_count": len(items)}
        if "usemarker" in query:
            offset = int(query.get("marker", 0))
            place = {"next_marker": str(offset + limit) if offset + limit < len(items) else None}
        return 200, {}, {"limit": limit, **place,
            "entries": [self.shown(item, fields) for item in items[offset:offset + limit]]}

    # Requests

    def answer(self, request):
        if request.path == "/api/oauth2/authorize" and request.host == ACCOUNT:
            return self.tokens.authorize(request)
        if request.path == "/oauth2/token" and request.host == API:
            return self.tokens.token(request)
        if request.host == DOWNLOAD:
            # rclone sends its token everywhere.
            if request.here and "Authorization" in request.headers:
                return 400, {}, "This address has a right of its own"
            return contents(request, self.find("files", request.path.rpartition("/")[2])["pieces"])
        base = {API: "/2.0/", UPLOAD: "/api/2.0/"}.get(request.host)
        if not base or not request.path.startswith(base):
            return 404, {}, ""
        if not self.tokens.knows(request):
            reason = {"WWW-Authenticate": 'Bearer realm="Service", error="invalid_token", '
                'error_description="The access token provided is invalid."'}
            return 401, reason if request.host == API else {}, b""
        # rclone ends some addresses with a "/".
        parts = request.path.removeprefix(base).rstrip("/").split("/")
        if request.host == UPLOAD or request.method == "OPTIONS":
            return self.upload(request, parts)
        if parts == ["users", "me"]:
            return 200, {}, {"type": "user", "id": "1", "name": "Ann", "login": "ann@example.com",
                "space_amount": 10 << 30, "space_used": 1 << 30, "max_upload_size": 5 << 30}
        if parts == ["search"] and request.method == "GET":
            return self.search(request)
        if parts == ["folders"] and request.method == "POST":
            return 201, {}, self.shown(self.make("folders", self.place(check(request.json(), PLACE))))
        if parts[0] not in self.items or len(parts) not in (2, 3):
            refuse(404, "not_found")
        kind, number, action = parts[0], parts[1], (request.method, *parts[2:])
        if kind == "folders" and ("trash" in parts or action == ("POST",)):
            return self.from_trash(request, number)
        item = self.find(kind, number, may_be_root=request.method == "GET")
        if action == ("GET",):
            return 200, {}, self.shown(item, request.query.get("fields"))
        if action == ("PUT",):
            return self.change(request, item)
        if action == ("DELETE",):
            return self.remove(request, kind, item)
        if action == ("POST", "copy"):
            return 201, {}, self.shown(self.copy(item, self.place(check(request.json(), PLACE), {**item, "parent": None})))
        if kind == "folders" and action == ("GET", "items"):
            return self.page(request, self.inside(item), 100, 1000, "type,id,sequence_id,etag,sha1,name")
        if kind == "files" and action == ("GET", "content"):
            address = request.address(DOWNLOAD, "/file/" + number)
            # Another host here, too.
            return 302, {"Location": address.replace("//127.0.0.1:", "//localhost:")}, b""
        if kind == "files" and action == ("GET", "thumbnail.png"):
            return 200, {"Content-Type": "image/png"}, f"{request.query['min_width']} points wide".encode()
        refuse(405, "method_not_allowed")

    def change(self, request, item):
        # rclone sends a date, too.
        values = check(request.json(), PLACE | {"description", "content_modified_at"})
        place = self.place(values, item)
        if item["type"] == "folder" and self.is_inside(self.items["folders"][place["parent"]], item):
            refuse(409, "operation_blocked_temporary", "A folder can't lie in itself")
        item.update(place, etag=str(int(item["etag"]) + 1), modified_at=now())
        item.update({name: values[name] for name in ("description", "content_modified_at") if name in values})
        return 200, {}, self.shown(item)

    def remove(self, request, kind, item):
        if kind == "folders":
            if self.inside(item) and request.query.get("recursive") != "true":
                refuse(400, "folder_not_empty", "Cannot delete - folder not empty")
            for inner in self.inside(item):
                self.remove(request, inner["type"] + "s", inner)
            self.trash[item["id"]] = item
        del self.items[kind][item["id"]]
        return 204, {}, b""

    def from_trash(self, request, number):
        item = self.trash.get(number) or refuse(404, "not_found")
        if request.method == "GET":
            return 200, {}, {**self.shown(item), "item_status": "trashed", "trashed_at": now()}
        del self.trash[number]
        if request.method == "DELETE":
            return 204, {}, b""
        item.update(self.place(check(request.json() if request.body else {}, PLACE), item))
        self.items["folders"][number] = item
        return 201, {}, self.shown(item)

    def copy(self, item, place):
        if item["type"] == "file":
            return self.make("files", place, **{name: item[name] for name in DATES | {"pieces", "sha1"}})
        inner = self.inside(item)
        folder = self.make("folders", place)
        for one in inner:
            self.copy(one, {"parent": folder["id"], "name": one["name"]})
        return folder

    def search(self, request):
        query = request.query
        if not query.get("query"):
            refuse(400, "bad_request", "'query' is required", {"errors": [{"reason": "missing_parameter"}]})
        text, folders = query["query"].lower(), query.get("ancestor_folder_ids", "0").split(",")
        endings = tuple("." + ending for ending in query.get("file_extensions", "").split(",") if ending)
        names_only = query.get("content_types") == "name"
        return self.page(request, [item for kind in ("folders", "files") for item in self.items[kind].values()
            if item["parent"] and any(folder["id"] in folders for folder in self.path_of(item)) and
            (not endings or item["type"] == "file" and item["name"].lower().endswith(endings)) and
            (text in item["name"].lower() or
                not names_only and text.encode() in b"".join(item.get("pieces", ())).lower())], 30, 200)

    # Contents

    def put_file(self, place, pieces, dates, old):
        values = {**dates, "pieces": pieces, "sha1": digest_of(pieces).hexdigest()}
        if old:
            old.update(values, etag=str(int(old["etag"]) + 1), modified_at=now())
            old["name"] = place.get("name") or old["name"]
            return old
        return self.make("files", place, **values)

    def listed(self, item):
        return {"total_count": 1, "entries": [self.shown(item)]}

    def upload(self, request, parts):
        method, inner = request.method, parts[1:]
        if parts[0] != "files":
            refuse(404, "not_found")
        if inner[0] == "upload_sessions" and len(inner) > 1:
            return self.session(request, self.sessions.get(inner[1]) or refuse(404, "not_found"), inner[2:])
        old = None if len(inner) == 1 else self.find("files", inner[0])
        if inner[-1] == "upload_sessions" and method == "POST":
            return self.begin_session(request, old)
        if inner[-1] != "content":
            refuse(404, "not_found")
        if method == "OPTIONS":
            self.place({name: value for name, value in request.json().items() if name in PLACE}, old)
            return 200, {}, {}
        if method != "POST":
            refuse(405, "method_not_allowed")
        if len(request.body) > LARGEST_BODY:
            refuse(413, "request_entity_too_large")
        first, second = self.form(request)
        if first[0] != "attributes":
            refuse(400, "bad_request", "The attributes must come first")
        values = check(json.loads(first[1]), {"name", "content_modified_at"} if old else PLACE | DATES)
        place = {"name": values.get("name")} if old else self.place(values)
        item = self.put_file(place, (second[1],), {name: values[name] for name in DATES & set(values)}, old)
        return 200 if old else 201, {}, self.listed(item)

    def form(self, request):
        """The names and contents of its two parts."""
        head = email.parser.HeaderParser().parsestr("Content-Type: " + request.headers.get("Content-Type", ""))
        mark = b"\r\n--" + (head.get_boundary() or refuse(400, "bad_request", "No boundary")).encode()
        body, parts, place = b"\r\n" + request.body, [], 0
        while (end := body.find(mark, place + len(mark))) >= 0:
            fields, _, content = body[place + len(mark) + 2:end].partition(b"\r\n\r\n")
            fields = email.parser.HeaderParser().parsestr(fields.decode())
            parts.append((fields.get_param("name", header="content-disposition"), content))
            place = end
        if body[place:].strip() != mark.strip() + b"--" or len(parts) != 2:
            refuse(400, "bad_request", "The form has no end, or other parts")
        return parts

    def begin_session(self, request, old):
        values = check(request.json(), {"folder_id", "file_size", "file_name"})
        if values["file_size"] < SMALLEST_SESSION:
            refuse(400, "bad_request", "The file is too small for a session")
        place = {} if old else self.place({"parent": {"id": values["folder_id"]}, "name": values["file_name"]})
        number = f"S{len(self.sessions) + 1}"
        self.sessions[number] = {"id": number, "old": old, "place": place, "size": values["file_size"], "parts": {}}
        address = request.address(UPLOAD, "/api/2.0/files/upload_sessions/" + number)
        return 201, {}, {"type": "upload_session", "id": number, "part_size": PART, "num_parts_processed": 0,
            "total_parts": -(-values["file_size"] // PART), "session_expires_at": "2099-01-01T00:00:00Z",
            "session_endpoints": {"upload_part": address, "status": address, "abort": address,
                "commit": address + "/commit", "list_parts": address + "/parts", "log_event": address + "/log"}}

    def session(self, request, session, action):
        if request.method == "DELETE":
            del self.sessions[session["id"]]
            return 204, {}, b""
        wanted = request.headers.get("Digest", "").removeprefix("sha=")
        if request.method == "POST" and action == ["commit"]:
            return self.commit(request, session, wanted)
        stretch = re.fullmatch(r"bytes (\d+)-(\d+)/(\d+)", request.headers.get("Content-Range", ""))
        first, last, total = map(int, stretch.groups()) if stretch else refuse(400, "bad_request", "Content-Range")
        if request.method != "PUT" or action or request.headers.get("Content-Type") != "application/octet-stream":
            refuse(400, "bad_request")
        if total != session["size"] or first % PART or last + 1 != min(first + PART, total) or \
                len(request.body) != last + 1 - first:
            refuse(400, "invalid_part", "The part's length or place isn't right")
        digest = hashlib.sha1(request.body)
        if base64.b64encode(digest.digest()).decode() != wanted:
            refuse(412, "precondition_failed", "The digest doesn't match")
        part = {"part_id": f"{first:08X}", "offset": first, "size": len(request.body), "sha1": digest.hexdigest()}
        session["parts"][first] = part, request.body
        return 200, {}, {"part": part}

    def commit(self, request, session, wanted):
        values = request.json()
        parts = sorted(session["parts"].items())
        pieces = tuple(body for _, (_, body) in parts)
        if size_of(pieces) != session["size"] or \
                sorted(values["parts"], key=lambda part: part["offset"]) != [part for _, (part, _) in parts]:
            refuse(400, "bad_request", "Parts are missing")
        if base64.b64encode(digest_of(pieces).digest()).decode() != wanted:
            refuse(412, "precondition_failed", "The digest doesn't match")
        # rclone sends what it also sends with smaller files.
        dates = check(values.get("attributes", {}), PLACE | DATES)
        if not session["old"]:
            self.place({"parent": {"id": session["place"]["parent"]}, "name": session["place"]["name"]})
        item = self.put_file(session["place"], pieces, {name: dates[name] for name in DATES & set(dates)}, session["old"])
        del self.sessions[session["id"]]
        return 201, {}, self.listed(item)
