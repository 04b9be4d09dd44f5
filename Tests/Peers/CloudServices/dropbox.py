"""Dropbox, API version 2."""
import json, re, time

from service import Refusal, Tokens, contents, dropbox_hash, size_of

LARGEST_BODY = 157286400
CATEGORIES = {"image": "jpg jpeg png gif", "document": "txt doc docx", "pdf": "pdf", "spreadsheet": "xls xlsx",
    "presentation": "ppt pptx", "audio": "m4a mp3 wav", "video": "mov mp4"}
# What the routes take. Others are refused, as a misspelt one would be.
COMMIT = "path mode autorename client_modified mute property_groups strict_conflict content_hash"
ARGUMENTS = {
    "create_folder_v2": "path autorename",
    "copy_v2": "from_path to_path autorename allow_shared_folder allow_ownership_transfer",
    "move_v2": "from_path to_path autorename allow_shared_folder allow_ownership_transfer",
    "delete_v2": "path parent_rev",
    "get_metadata": "path include_media_info include_deleted include_has_explicit_shared_members",
    "list_folder": "path recursive include_media_info include_deleted include_has_explicit_shared_members "
                   "include_mounted_folders limit include_non_downloadable_files",
    "list_folder/continue": "cursor",
    "download": "path rev",
    "upload": COMMIT,
    "upload_session/start": "close session_type content_hash",
    "upload_session/append_v2": "cursor close content_hash",
    "upload_session/finish": "cursor commit content_hash",
    "upload_session/finish_batch": "entries",
    "upload_session/finish_batch_v2": "entries",
    "upload_session/finish_batch/check": "async_job_id",
    "search_v2": "query options match_field_options include_highlights",
    "search/continue_v2": "cursor",
}
CONTENT = ("download", "upload", "upload_session/start", "upload_session/append_v2", "upload_session/finish")


def error(*tags, **values):
    """A route's error: each tag lies in the one before, under that one's name."""
    inner = {".tag": tags[-1], **values}
    for tag in reversed(tags[:-1]):
        inner = {".tag": tag, tag: inner}
    return {"error_summary": "/".join(tags) + "/...", "error": inner}


def tag_of(union):
    return union if isinstance(union, str) else union[".tag"]


class Service:
    hosts = ("api.dropboxapi.com", "content.dropboxapi.com", "www.dropbox.com")
    page_size = 500

    def __init__(self):
        self.tokens = Tokens(says=lambda user, scope: {"uid": "7" + user, "account_id": "dbid:" + user, "scope": scope})
        # By the path in lower case; the root is always there.
        self.items = {}
        self.sessions = {}
        self.cursors = {}
        self.count = 0

    def answer(self, request):
        if request.path == "/oauth2/authorize" and request.host == "www.dropbox.com":
            return self.tokens.authorize(request)
        if request.path == "/oauth2/token" and request.host == "api.dropboxapi.com":
            return self.tokens.token(request)
        if not self.tokens.knows(request):
            return 401, {}, {"error_summary": "expired_access_token/", "error": {".tag": "expired_access_token"}}
        if request.path == "/2/users/get_current_account":
            return 200, {}, {"account_id": "dbid:ann", "email": "ann@example.com", "email_verified": True,
                "disabled": False, "locale": "en", "referral_link": "", "is_paired": False,
                "account_type": {".tag": "basic"}, "name": {"given_name": "Ann", "surname": "", "familiar_name": "Ann",
                "display_name": "Ann", "abbreviated_name": "A"},
                "root_info": {".tag": "user", "root_namespace_id": "1", "home_namespace_id": "1"}}
        route = request.path.removeprefix("/2/files/")
        if route not in ARGUMENTS or request.method != "POST":
            return 404, {}, "Unknown route"
        if (request.host == "content.dropboxapi.com") != (route in CONTENT):
            return 404, {}, "The route has another host"
        if route in CONTENT:
            text = request.headers.get("Dropbox-API-Arg", "")
            if not text.isascii():
                return 400, {}, "Dropbox-API-Arg: only ASCII characters"
            arguments = json.loads(text)
            if route != "download" and request.headers.get("Content-Type") != "application/octet-stream":
                return 400, {}, "Bad HTTP \"Content-Type\" header"
        else:
            if request.headers.get("Content-Type", "").split(";")[0] != "application/json":
                return 400, {}, "Bad HTTP \"Content-Type\" header"
            arguments = request.json()
        self.check(route, arguments, ARGUMENTS[route])
        if len(request.body) > LARGEST_BODY:
            return 413, {}, "The body is too large"
        return getattr(self, route.replace("/", "_"))(arguments, request)

    def check(self, route, arguments, names):
        for name in arguments:
            if name not in names.split():
                raise Refusal(400, f'Error in call to API function "files/{route}": unknown field \'{name}\'')

    def place(self, path, may_be_root=False):
        if may_be_root and path == "":
            return path
        if path.startswith("id:"):
            return next((item["path_display"] for item in self.items.values() if item["id"] == path), "/" + path)
        if path == "/" or not re.fullmatch(r"(/(.|[\r\n])*)", path):
            raise Refusal(400, "path: Specify the root folder as an empty string rather than as \"/\".")
        if path.endswith("/") or any(len(name) > 255 for name in path.split("/")):
            raise Refusal(409, error("path", "malformed_path"))
        # rclone writes "//" below the root.
        return re.sub("/+", "/", path)

    def find(self, path, *tags):
        item = self.items.get(path.lower())
        if not item:
            raise Refusal(409, error(*tags, "not_found"))
        return item

    def now(self):
        return time.strftime("%Y-%m-%dT%H:%M:%SZ", time.gmtime())

    def new_item(self, path, **values):
        self.add_parents(path)
        self.count += 1
        # The folder's own spelling is shown.
        folder, _, name = path.rpartition("/")
        shown = (self.items[folder.lower()]["path_display"] if folder else "") + "/" + name
        item = {"name": name, "path_display": shown, "path_lower": shown.lower(), "id": f"id:{self.count}", **values}
        self.items[path.lower()] = item
        return item

    def add_parents(self, path):
        folder = path.rpartition("/")[0]
        if not folder:
            return
        parent = self.items.get(folder.lower())
        if not parent:
            self.new_item(folder, **{".tag": "folder"})
        elif parent[".tag"] != "folder":
            raise Refusal(409, error("path", "conflict", "file_ancestor"))

    def shown(self, item):
        return {name: value for name, value in item.items() if name != "pieces"}

    def create_folder_v2(self, arguments, request):
        path = self.place(arguments["path"])
        if item := self.items.get(path.lower()):
            raise Refusal(409, error("path", "conflict", item[".tag"]))
        return 200, {}, {"metadata": self.without_tag(self.new_item(path, **{".tag": "folder"}))}

    def without_tag(self, item):
        return {name: value for name, value in self.shown(item).items() if name != ".tag"}

    def transfer(self, arguments, moves):
        source, target = self.place(arguments["from_path"]), self.place(arguments["to_path"])
        self.find(source, "from_lookup")
        if item := self.items.get(target.lower()):
            raise Refusal(409, error("to", "conflict", item[".tag"]))
        if target.lower().startswith(source.lower() + "/"):
            raise Refusal(409, error("cant_move_folder_into_itself" if moves else "duplicated_or_nested_paths"))
        for path in [path for path in self.items if (path + "/").startswith(source.lower() + "/")]:
            item = self.items[path]
            values = {name: value for name, value in item.items() if name not in ("name", "path_display", "path_lower")}
            shown = target + item["path_display"][len(source):]
            new = self.new_item(shown, **values)
            if moves:
                del self.items[path]
            else:
                new["id"] = f"id:{self.count}"
        return 200, {}, {"metadata": self.shown(self.items[target.lower()])}

    def copy_v2(self, arguments, request):
        return self.transfer(arguments, False)

    def move_v2(self, arguments, request):
        return self.transfer(arguments, True)

    def delete_v2(self, arguments, request):
        path = self.place(arguments["path"])
        item = self.find(path, "path_lookup")
        for inner in [inner for inner in self.items if (inner + "/").startswith(path.lower() + "/")]:
            del self.items[inner]
        return 200, {}, {"metadata": self.shown(item)}

    def get_metadata(self, arguments, request):
        return 200, {}, self.shown(self.find(self.place(arguments["path"]), "path"))

    def page(self, items, limit, answer):
        """The first items, and a cursor for the others."""
        size = min(limit, self.page_size)
        self.count += 1
        cursor = f"cursor{self.count}"
        self.cursors[cursor] = items[size:], limit
        return 200, {}, answer(items[:size], cursor, len(items) > size)

    def entries(self, items, cursor, has_more):
        return {"entries": items, "cursor": cursor, "has_more": has_more}

    def list_folder(self, arguments, request):
        path = self.place(arguments["path"], may_be_root=True)
        if path and self.find(path, "path")[".tag"] != "folder":
            raise Refusal(409, error("path", "not_folder"))
        items = [self.shown(item) for inner, item in sorted(self.items.items())
            if inner.rpartition("/")[0] == path.lower()]
        return self.page(items, arguments.get("limit") or 2000, self.entries)

    def list_folder_continue(self, arguments, request):
        if arguments["cursor"] not in self.cursors:
            raise Refusal(409, error("reset"))
        return self.page(*self.cursors[arguments["cursor"]], self.entries)

    def download(self, arguments, request):
        item = self.find(self.place(arguments["path"]), "path")
        if item[".tag"] != "file":
            raise Refusal(409, error("path", "not_file"))
        return contents(request, item["pieces"], {"Dropbox-API-Result": json.dumps(self.without_tag(item))})

    def commit(self, arguments, pieces):
        """The new file, or the reason why there is none."""
        self.check("upload", arguments, COMMIT)
        path = self.place(arguments["path"])
        modified = arguments.get("client_modified") or self.now()
        if not re.fullmatch(r"\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ", modified):
            raise Refusal(400, f"client_modified: time data {modified!r} does not match format")
        mode = arguments.get("mode", "add")
        old = self.items.get(path.lower())
        strict = arguments.get("strict_conflict", False)
        if tag_of(mode) == "update" and not re.fullmatch(r"[0-9a-f]{9,}", mode["update"]):
            raise Refusal(400, f"mode: update: {mode['update']!r} did not match pattern")
        if old and old[".tag"] == "folder":
            return None, {".tag": "conflict", "conflict": {".tag": "folder"}}
        if tag_of(mode) == "update" and (old["rev"] != mode["update"] if old else strict) or \
                tag_of(mode) == "add" and old and (strict or old["pieces"] != pieces):
            return None, {".tag": "conflict", "conflict": {".tag": "file"}}
        self.count += 1
        item = self.new_item(path, **{".tag": "file", "size": size_of(pieces), "rev": f"{self.count:09x}",
            "client_modified": modified, "server_modified": self.now(), "is_downloadable": True,
            "content_hash": dropbox_hash(pieces), "pieces": pieces})
        return item, None

    def upload(self, arguments, request):
        item, reason = self.commit(arguments, (request.body,))
        if reason:
            raise Refusal(409, {"error_summary": "path/conflict/file/...",
                "error": {".tag": "path", "reason": reason, "upload_session_id": ""}})
        return 200, {}, self.without_tag(item)

    def upload_session_start(self, arguments, request):
        self.count += 1
        self.sessions[f"s{self.count}"] = {"pieces": (request.body,), "closed": arguments.get("close", False)}
        return 200, {}, {"session_id": f"s{self.count}"}

    def session(self, cursor, *tags):
        session = self.sessions.get(cursor["session_id"])
        if not session:
            raise Refusal(409, error(*tags, "not_found"))
        size = size_of(session["pieces"])
        if cursor["offset"] != size:
            raise Refusal(409, error(*tags, "incorrect_offset", correct_offset=size))
        return session

    def upload_session_append_v2(self, arguments, request):
        session = self.session(arguments["cursor"])
        if session["closed"]:
            raise Refusal(409, error("closed"))
        session["pieces"] += (request.body,)
        session["closed"] = arguments.get("close", False)
        return 200, {}, b"null"

    def upload_session_finish(self, arguments, request):
        session = self.session(arguments["cursor"], "lookup_failed")
        item, reason = self.commit(arguments["commit"], session["pieces"] + (request.body,))
        if reason:
            raise Refusal(409, error("path", "conflict", "file"))
        return 200, {}, self.without_tag(item)

    def upload_session_finish_batch_v2(self, arguments, request):
        entries = []
        for entry in arguments["entries"]:
            try:
                session = self.session(entry["cursor"], "lookup_failed")
                if not session["closed"]:
                    raise Refusal(409, error("lookup_failed", "not_closed"))
                item, reason = self.commit(entry["commit"], session["pieces"])
                entries.append({".tag": "failure", "failure": {".tag": "path", "path": reason}} if reason else
                    {**self.shown(item), ".tag": "success"})
            except Refusal as refusal:
                if refusal.answer[0] != 409:
                    raise
                entries.append({".tag": "failure", "failure": refusal.answer[2]["error"]})
        return 200, {}, {"entries": entries}

    def upload_session_finish_batch(self, arguments, request):
        return 200, {}, {".tag": "complete", **self.upload_session_finish_batch_v2(arguments, request)[2]}

    def matches(self, items, cursor, has_more):
        return {"matches": [{"metadata": {".tag": "metadata", "metadata": item}} for item in items],
            "has_more": has_more, **({"cursor": cursor} if has_more else {})}

    def search_v2(self, arguments, request):
        options = arguments.get("options") or {}
        self.check("search_v2", options, "path max_results order_by file_status filename_only file_extensions "
                                         "file_categories account_id")
        query, path = arguments["query"].lower(), self.place(options.get("path") or "", may_be_root=True)
        if not 1 <= len(query) <= 1000 or not 1 <= options.get("max_results", 100) <= 1000:
            raise Refusal(400, "query: invalid")
        endings = set(options.get("file_extensions") or [])
        for category in options.get("file_categories") or []:
            endings |= set(CATEGORIES[tag_of(category)].split())
        found = [self.shown(item) for inner, item in sorted(self.items.items())
            if inner.startswith(path.lower() + "/") and (not endings or inner.rpartition(".")[2] in endings) and
            (query in item["name"].lower() or
             not options.get("filename_only") and query.encode() in b"".join(item.get("pieces", ())).lower())]
        return self.page(found, options.get("max_results", 100), self.matches)

    def search_continue_v2(self, arguments, request):
        if arguments["cursor"] not in self.cursors:
            raise Refusal(409, error("reset"))
        return self.page(*self.cursors[arguments["cursor"]], self.matches)
