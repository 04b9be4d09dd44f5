"""What the made-up services have in common.

A service is a file beside this one with a class Service: `hosts` names the real hosts that it answers for, `tokens` and
`page_size` are set by the server's "control", `requests` is the server's log, which it may add to, and answer(request)
gives status, headers and content: a dictionary or list for JSON, a text for plain text, or bytes, which may be a tuple of
pieces. It is asked by one thread at a time, and may raise a Refusal instead.
"""
import base64, hashlib, json, urllib.parse


class Request:
    def __init__(self, host, method, address, headers, body, here):
        self.host, self.method, self.headers, self.body = host, method, headers, body
        # Whose files the address is for, where no token tells it.
        self.user = "ann"
        if address.startswith("/~"):
            self.user, _, address = address[2:].partition("/")
            address = "/" + address
        path, _, query = address.partition("?")
        self.path = urllib.parse.unquote(path)
        self.encoded_path = path
        self.query = dict(urllib.parse.parse_qsl(query, keep_blank_values=True))
        self.here = here

    def json(self):
        return json.loads(self.body)

    def form(self):
        return dict(urllib.parse.parse_qsl(self.body.decode()))

    def address(self, host, path):
        """Where the client reaches another address of the service: it may be led here without a proxy."""
        user = "" if self.user == "ann" else "/~" + self.user
        return f"{self.here}/{host}{user}{path}" if self.here else f"https://{host}{user}{path}"


class Refusal(Exception):
    def __init__(self, status, content, headers={}):
        self.answer = status, headers, content


class Tokens:
    """Ann's access token "t" is taken from the start, and her refresh token "r". With `rotates`, a refresh token is taken
    only once, and each answer brings the next one. `says` adds to an answer what the service tells of the user and of
    the rights given."""

    def __init__(self, rotates=False, lasts=14400, says=lambda user, scope: {}):
        self.access, self.refresh, self.codes = {"t": "ann"}, {"r": "ann"}, {}
        self.rotates, self.lasts, self.says, self.count = rotates, lasts, says, 0
        # Who sits at the browser, and does what there: "denies", or allows only a "scope".
        self.visitor = {"user": "ann"}

    def expire(self):
        self.access = {}

    def revoke(self):
        self.refresh = {}

    def user_of(self, request):
        return self.access.get(request.headers.get("Authorization", "").removeprefix("Bearer "))

    def knows(self, request):
        return self.user_of(request) is not None

    def authorize(self, request):
        """The sign-in page of a user who knows at once what to do."""
        query = request.query
        if query.get("response_type") != "code" or "redirect_uri" not in query or not query.get("client_id"):
            return 400, {}, "This isn't a sign-in"
        self.count += 1
        code = f"c{self.count}"
        self.codes[code] = {"scope": "", **query, **self.visitor}
        answer = {"error": "access_denied"} if self.visitor.get("denies") else {"code": code}
        answer.update({"state": query["state"]} if "state" in query else {})
        return 302, {"Location": query["redirect_uri"] + "?" + urllib.parse.urlencode(answer)}, b""

    def token(self, request):
        form = request.form()
        asked = None
        if form.get("grant_type") == "authorization_code":
            asked = self.codes.pop(form.get("code"), None)
            digest = hashlib.sha256(form.get("code_verifier", "").encode()).digest()
            challenge = base64.urlsafe_b64encode(digest).rstrip(b"=").decode()
            if not asked or asked["redirect_uri"] != form.get("redirect_uri") or \
                    asked.get("code_challenge", challenge) != challenge:
                return 400, {}, {"error": "invalid_grant", "error_description": "The code isn't valid"}
        elif form.get("grant_type") != "refresh_token" or "redirect_uri" in form:
            return 400, {}, {"error": "unsupported_grant_type"}
        elif form.get("refresh_token") not in self.refresh:
            return 400, {}, {"error": "invalid_grant", "error_description": "The refresh token isn't valid"}
        self.count += 1
        user = asked["user"] if asked else self.refresh[form["refresh_token"]]
        self.access[f"t{self.count}"] = user
        answer = {"access_token": f"t{self.count}", "token_type": "bearer", "expires_in": self.lasts}
        if self.rotates or form["grant_type"] == "authorization_code":
            if self.rotates:
                self.refresh.pop(form.get("refresh_token"), None)
            self.refresh[f"r{self.count}"] = user
            answer["refresh_token"] = f"r{self.count}"
        return 200, {}, {**answer, **(self.says(user, asked["scope"]) if asked else {})}


def id_token(user):
    """Its signature is nobody's who gets it from the service itself."""
    claims = base64.urlsafe_b64encode(json.dumps({"sub": user}).encode()).decode().rstrip("=")
    return f"e30.{claims}.x"


def size_of(pieces):
    return sum(map(len, pieces))


def dropbox_hash(pieces):
    blocks = (memoryview(piece)[place:place + (4 << 20)] for piece in joined(pieces, 4 << 20)
        for place in range(0, len(piece), 4 << 20))
    return hashlib.sha256(b"".join(hashlib.sha256(block).digest() for block in blocks)).hexdigest()


def quick_xor_hash(pieces):
    """Each byte goes 11 bits further into a ring of 160 bits, and the length into its end."""
    unit, total = 160 << 12, 0
    for piece in joined(pieces, unit):
        for place in range(0, len(piece), unit):
            total ^= int.from_bytes(piece[place:place + unit], "little")
    ring = 0
    for index, byte in enumerate(total.to_bytes(unit, "little")):
        if byte:
            ring ^= byte << index * 11 % 160
    ring = ring & (1 << 160) - 1 ^ ring >> 160 ^ size_of(pieces) << 96
    return base64.b64encode(ring.to_bytes(20, "little")).decode()


def joined(pieces, unit):
    """As pieces that end at a multiple of the unit, but for the last."""
    return pieces if all(len(piece) % unit == 0 for piece in pieces[:-1]) else (b"".join(pieces),)


def contents(request, pieces, headers={}):
    """A file's bytes, or the stretch that the request names."""
    size = size_of(pieces)
    if not (stretch := request.headers.get("Range")):
        return 200, {"Content-Type": "application/octet-stream", **headers}, pieces
    first, _, last = stretch.removeprefix("bytes=").partition("-")
    first, last = int(first), min(int(last or size), size - 1)
    if first > last:
        return 416, {"Content-Range": f"bytes */{size}"}, b""
    answer, place = [], 0
    for piece in pieces:
        answer.append(memoryview(piece)[max(first - place, 0):max(last + 1 - place, 0)])
        place += len(piece)
    headers = {"Content-Type": "application/octet-stream", "Content-Range": f"bytes {first}-{last}/{size}", **headers}
    return 206, headers, tuple(answer)
