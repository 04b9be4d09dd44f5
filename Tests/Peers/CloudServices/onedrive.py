"""Microsoft Graph 1.0, as far as it serves files, and the same of a SharePoint site.

Ann's drive is the only one. It is reached as hers, by its identifier, and as the site's.
"""
import datetime, re, urllib.parse

from service import Refusal, Tokens, contents, id_token, quick_xor_hash, size_of

GRAPH, SITE, SIGN_IN = "graph.microsoft.com", "contoso.sharepoint.com", "login.microsoftonline.com"
# Where files and sessions lie: these addresses hold a right of their own.
STORAGE = "storage.live.com"
DRIVE, ROOT = "d1", "D1!0"
LARGEST_SIMPLE, LARGEST_PIECE, PIECE_UNIT = 250 << 20, 60 << 20, 327680
DATE = r"\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?Z"


def refuse(status, code, message="", headers={}):
    raise Refusal(status, {"error": {"code": code, "message": message or code, "innererror": {}}}, headers)


def now():
    return datetime.datetime.now(datetime.timezone.utc).strftime("%Y-%m-%dT%H:%M:%S.%f")[:-4] + "Z"


class Service:
    hosts = (GRAPH, SITE, SIGN_IN, STORAGE)
    page_size = 200
    largest_simple = LARGEST_SIMPLE

    def __init__(self):
        self.tokens = Tokens(lasts=3599, says=lambda user, scope:
            {"scope": scope, **({"id_token": id_token("7" + user)} if "openid" in scope.split() else {})})
        self.items = {ROOT: self.stamped({"id": ROOT, "name": "root", "folder": {}, "root": {}, "parent": None})}
        self.sessions, self.copies, self.pages = {}, {}, {}
        self.count = 0

    def next_number(self):
        self.count += 1
        return self.count

    def stamped(self, item):
        time = now()
        return {"createdDateTime": time, "lastModifiedDateTime": time,
            "fileSystemInfo": {"createdDateTime": time, "lastModifiedDateTime": time}, **item}

    # Items

    def find(self, identifier):
        item = self.items.get(ROOT if identifier == "root" else identifier)
        return item or refuse(404, "itemNotFound", "The resource could not be found.")

    def inside(self, folder):
        return [item for item in self.items.values() if item["parent"] == folder["id"]]

    def named(self, folder, name):
        return next((item for item in self.inside(folder) if item["name"].lower() == name.lower()), None)

    def along(self, start, path):
        """The item that a path of names leads to."""
        item = start
        for name in filter(None, path.split("/")):
            item = self.named(item, urllib.parse.unquote(name)) or refuse(404, "itemNotFound")
        return item

    def path_of(self, item):
        if item["parent"] is None:
            return "/drive/root:"
        return self.path_of(self.items[item["parent"]]) + "/" + urllib.parse.quote(item["name"])

    def shown(self, item):
        answer = {name: value for name, value in item.items() if name not in ("parent", "pieces")}
        answer["parentReference"] = {"driveId": DRIVE, "driveType": "personal"}
        if item["parent"] is not None:
            answer["parentReference"].update(id=item["parent"], path=self.path_of(self.items[item["parent"]]))
        if "folder" in item:
            answer["folder"] = {"childCount": len(self.inside(item))}
        answer["size"] = size_of(item.get("pieces", ()))
        if "file" in item:
            answer["file"] = {**item["file"], "hashes": {"quickXorHash": quick_xor_hash(item["pieces"])}}
        return answer

    def is_inside(self, item, folder):
        while item and item["id"] != folder["id"]:
            item = self.items.get(item["parent"])
        return bool(item)

    def check_place(self, folder, name):
        if "folder" not in folder:
            refuse(400, "invalidRequest", "The parent is no folder")
        if not name or set('/"|') & set(name) or len(name) > 255:
            refuse(400, "invalidRequest", "The name isn't valid")

    def make(self, folder, name, conflict, values):
        """The new item, or the old one with other contents."""
        self.check_place(folder, name)
        old = self.named(folder, name)
        if old and (conflict != "replace" or "folder" in old or "folder" in values):
            refuse(409, "nameAlreadyExists", "An item with the same name already exists under the parent")
        if old:
            old.update(values, lastModifiedDateTime=now())
            return old, 200
        identifier = f"D1!{self.next_number()}"
        item = self.stamped({"id": identifier, "name": name, "parent": folder["id"], **values})
        self.items[identifier] = item
        return item, 201

    def conflict_of(self, values, default):
        """The option has another name at a site, which the other service takes, too."""
        if self.is_site and "@microsoft.graph.conflictBehavior" in values:
            refuse(400, "invalidRequest", "Unknown annotation")
        value = values.get("@microsoft.graph.conflictBehavior", values.get("@name.conflictBehavior", default))
        return value if value in ("fail", "replace", "rename") else refuse(400, "invalidRequest")

    def dates(self, values):
        info = values.get("fileSystemInfo", {})
        if not all(re.fullmatch(DATE, value) for value in info.values() if value):
            refuse(400, "invalidRequest", "Cannot convert the literal to the expected type 'Edm.DateTimeOffset'")
        return {name: value for name, value in info.items() if name in ("createdDateTime", "lastModifiedDateTime")}

    # Addresses

    def answer(self, request):
        host, path = request.host, request.encoded_path
        if host == SIGN_IN:
            if not (route := re.fullmatch(r"/\w+/oauth2/v2\.0/(authorize|token)", path)):
                return 404, {}, "Not found"
            return self.tokens.authorize(request) if route[1] == "authorize" else self.tokens.token(request)
        if host == STORAGE:
            return self.storage(request)
        self.is_site = host == SITE
        base = "/sites/memos/_api/v2.0/" if self.is_site else "/v1.0/"
        if not path.startswith(base):
            refuse(400, "invalidRequest", "Not an address of this service")
        if not self.tokens.knows(request):
            refuse(401, "unauthenticated" if self.is_site else "InvalidAuthenticationToken")
        path = path.removeprefix(base)
        if request.query.get("$skiptoken"):
            return self.page(request, *self.pages[request.query["$skiptoken"]])
        if not self.is_site:
            if path == "sites" and "search" in request.query:
                return self.page(request, [{"id": f"{SITE},1,2", "displayName": "Memos", "name": "memos"}])
            if path == "groups":
                return self.page(request, [{"id": "g1", "displayName": "Choir"}])
            if path == "users":
                refuse(403, "accessDenied", "Insufficient privileges to complete the operation.")
            if path in ("me", "users/ann"):
                return 200, {}, {"id": "ann", "displayName": "Ann", "userPrincipalName": "ann@example.com"}
            if path.startswith("drives/"):
                path = "me/" + path
            owner = re.match(r"(me|(users|groups|sites)/[^/]+)/", path) or refuse(400, "invalidRequest")
            path = path[owner.end():]
        drive = {"id": DRIVE, "driveType": "personal", "name": "Files", "owner": {"user": {"id": "ann"}},
            "quota": {"total": 5 << 30, "remaining": 4 << 30, "used": 1 << 30, "deleted": 0, "state": "normal"}}
        if path == "drives":
            return self.page(request, [drive])
        if not (found := re.match(rf"(drive|drives/{DRIVE})(/|$)", path)):
            refuse(404, "itemNotFound", "The drive could not be found")
        rest = path[found.end():]
        if not rest:
            return 200, {}, drive
        # items/{id}, root, and a path from there between colons
        found = re.match(r"(?:items/([^/:]+)|(root))(?::/([^:]*)(?::|$))?(?:/|$)", rest)
        if not found:
            refuse(400, "invalidRequest", "Unknown address " + rest)
        start, names, action = urllib.parse.unquote(found[1] or "root"), found[3], rest[found.end():]
        return self.item(request, self.find(start), names, action)

    def item(self, request, start, names, action):
        prefix = "oneDrive." if self.is_site else ""
        method = request.method
        if action == "content" and method == "PUT":
            return self.simple_upload(request, *self.place(start, names))
        if action == prefix + "createUploadSession" and method == "POST":
            return self.create_session(request, *self.place(start, names))
        item = self.along(start, names or "")
        if action == "" and method == "GET":
            return 200, {}, self.shown(item)
        if action == "" and method == "PATCH":
            return self.change(request, item)
        if action == "" and method == "DELETE":
            if item["parent"] is None:
                refuse(403, "accessDenied", "The root stays")
            for inner in [inner for inner in self.items.values() if self.is_inside(inner, item)]:
                del self.items[inner["id"]]
            return 204, {}, b""
        if action == "children" and method == "GET":
            if "folder" not in item:
                return self.page(request, [])
            return self.page(request, [self.shown(inner) for inner in self.inside(item)])
        if action == "children" and method == "POST":
            values = request.json()
            if "folder" not in values:
                refuse(400, "invalidRequest", "Only folders are made so")
            made, status = self.make(item, values["name"], self.conflict_of(values, "fail"), {"folder": {}})
            return status, {}, self.shown(made)
        if action == prefix + "copy" and method == "POST":
            return self.copy(request, item)
        if action == "content" and method == "GET":
            if "folder" in item:
                refuse(400, "invalidRequest", "A folder has no contents")
            return 302, {"Location": request.address(STORAGE, f"/file/{item['id']}")}, b""
        if found := re.fullmatch(re.escape(prefix) + r"search\(q='(.*)'\)", urllib.parse.unquote(action)):
            if "'" in found[1].replace("''", ""):
                refuse(400, "invalidRequest", "The quotes don't match")
            text = found[1].replace("''", "'").lower()
            return self.page(request, [self.shown(inner) for inner in self.items.values()
                if inner is not item and self.is_inside(inner, item) and
                (text in inner["name"].lower() or text.encode() in b"".join(inner.get("pieces", ())).lower())])
        refuse(400, "invalidRequest", f"{method} {action}")

    def place(self, start, names):
        """The folder and the name in it."""
        if not names:
            refuse(400, "invalidRequest", "The address names no file")
        folder, _, name = names.rpartition("/")
        return self.along(start, folder), urllib.parse.unquote(name)

    def page(self, request, items, size=None):
        size = size or min(int(request.query.get("$top", 200)), self.page_size)
        answer = {"value": items[:size]}
        if len(items) > size:
            number = str(self.next_number())
            self.pages[number] = items[size:], size
            answer["@odata.nextLink"] = request.address(request.host, f"{request.encoded_path}?$skiptoken={number}")
        return 200, {}, answer

    def change(self, request, item):
        values = request.json()
        self.conflict_of(values, "fail")
        if item["parent"] is None:
            refuse(400, "invalidRequest", "The root stays as it is")
        reference = values.get("parentReference", {})
        if reference.get("driveId", DRIVE) != DRIVE:
            refuse(400, "invalidRequest", "Items can't be moved between drives")
        # Moving takes the real identifier only.
        if reference.get("id") == "root":
            refuse(400, "invalidRequest", "parentReference")
        folder = self.find(reference.get("id", item["parent"]))
        name = values.get("name") or item["name"]
        self.check_place(folder, name)
        if self.is_inside(folder, item):
            refuse(400, "invalidRequest", "A folder can't lie in itself")
        if self.named(folder, name) not in (None, item):
            refuse(409, "nameAlreadyExists")
        # The other dates are read-only and left alone.
        item["fileSystemInfo"] = {**item["fileSystemInfo"], **self.dates(values)}
        item.update(name=name, parent=folder["id"], lastModifiedDateTime=now())
        return 200, {}, self.shown(item)

    def copy(self, request, item):
        values = request.json()
        reference = values.get("parentReference") or {"id": item["parent"]}
        if reference.get("driveId", DRIVE) != DRIVE or reference.get("id") == "root":
            refuse(400, "invalidRequest", "parentReference")
        conflict = self.conflict_of(request.query, "fail")
        folder = self.find(reference["id"])
        name = values.get("name") or item["name"]
        self.check_place(folder, name)
        number = str(self.next_number())
        self.copies[number] = {"asked": 0, "what": (item, folder, name, conflict)}
        return 202, {"Location": request.address(STORAGE, "/monitor/" + number)}, b""

    def copy_into(self, item, folder, name, conflict):
        values = {key: item[key] for key in ("pieces", "file", "folder", "fileSystemInfo") if key in item}
        inner = self.inside(item)
        new, _ = self.make(folder, name, conflict, values)
        for one in inner:
            self.copy_into(one, new, one["name"], "fail")
        return new

    def monitor(self, number):
        copy = self.copies.get(number) or refuse(404, "itemNotFound")
        copy["asked"] += 1
        if copy["asked"] == 1:
            return 202, {}, {"operation": "itemCopy", "status": "inProgress", "percentageComplete": 40.0}
        if "answer" not in copy:
            try:
                new = self.copy_into(*copy["what"])
                copy["answer"] = {"status": "completed", "percentageComplete": 100.0, "resourceId": new["id"]}
            except Refusal as refusal:
                copy["answer"] = {"status": "failed", "percentageComplete": 0.0, **refusal.answer[2]}
        return 202, {}, copy["answer"]

    # Contents

    def simple_upload(self, request, folder, name):
        if len(request.body) > self.largest_simple:
            refuse(413, "requestTooLarge")
        item, status = self.make(folder, name, self.conflict_of(request.query, "replace"),
            {"file": {"mimeType": "application/octet-stream"}, "pieces": (request.body,)})
        return status, {}, self.shown(item)

    def create_session(self, request, folder, name):
        values = request.json().get("item", {}) if request.body else {}
        self.check_place(folder, name)
        if values.get("name", name) != name:
            refuse(400, "invalidRequest", "Two names")
        number = str(self.next_number())
        self.sessions[number] = {"folder": folder, "name": name, "pieces": (), "dates": self.dates(values),
            "conflict": self.conflict_of(values, "fail")}
        return 200, {}, {"uploadUrl": request.address(STORAGE, "/session/" + number),
            "expirationDateTime": "2099-01-01T00:00:00Z"}

    def storage(self, request):
        kind, _, name = request.path.lstrip("/").partition("/")
        if kind == "monitor":
            return self.monitor(name)
        if kind == "file":
            return contents(request, self.find(name)["pieces"])
        session = self.sessions.get(name) or refuse(404, "itemNotFound", "The upload session was not found")
        if request.method == "DELETE":
            del self.sessions[name]
            return 204, {}, b""
        size = size_of(session["pieces"])
        expected = {"expirationDateTime": "2099-01-01T00:00:00Z", "nextExpectedRanges": [f"{size}-"]}
        if request.method == "GET":
            return 200, {}, expected
        stretch = re.fullmatch(r"bytes (\d+)-(\d+)/(\d+)", request.headers.get("Content-Range", ""))
        first, last, total = map(int, stretch.groups()) if stretch else refuse(400, "invalidRequest")
        length = len(request.body)
        if last - first + 1 != length or length > LARGEST_PIECE or (last + 1 < total and length % PIECE_UNIT):
            refuse(400, "invalidRequest", "The piece's length isn't allowed")
        if first != size:
            refuse(416, "invalidRange")
        if last + 1 < total:
            session["pieces"] += (request.body,)
            expected["nextExpectedRanges"] = [f"{last + 1}-"]
            return 202, {}, expected
        values = {"file": {"mimeType": "application/octet-stream"}, "pieces": session["pieces"] + (request.body,)}
        item, status = self.make(session["folder"], session["name"], session["conflict"], values)
        item["fileSystemInfo"] = {**item["fileSystemInfo"], **session["dates"]}
        del self.sessions[name]
        return status, {}, self.shown(item)
