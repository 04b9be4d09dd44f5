"""Evernote: the calls of evernote.thrift, in the binary protocol, as Debian's Thrift compiler speaks it.

Users sign in as OAuth 1.0a has it. "&instead=TOKEN" after the address of their page has them come back from another
sign-in. Signatures must be those that oauthlib computes.

Unlike the REST services, it answers most refusals with status 200. The log of requests has the name of each call, too.
"control" can have calls refused, whatever they ask for:
    POST /control/refuse    {"call": "createNote", "code": "QUOTA_REACHED", "times": 1}
                            with "seconds" and RATE_LIMIT_REACHED, they are to be made later; with "lost" instead of a
                            code, they are done, but not answered; with "late", a change of a note isn't answered, and is
                            done when {"overdue": true} is given
"""
import copy, functools, hashlib, html.entities, os, pathlib, re, secrets, subprocess, sys, tempfile, time, types
import unicodedata, urllib.parse, uuid, xml.etree.ElementTree

from service import Tokens

sys.path.append("/usr/lib/python3/dist-packages")  # Where Debian's packages are, whichever Python this is.

STORE = "/shard/s1/notestore"
DOCUMENT_TYPE = '<!DOCTYPE en-note SYSTEM "http://xml.evernote.com/pub/enml2.dtd">'
# The elements that may stand in notes.
ELEMENTS = """en-note en-media en-crypt en-todo a abbr acronym address area b bdo big blockquote br caption center cite code
    col colgroup dd del dfn div dl dt em font h1 h2 h3 h4 h5 h6 hr i img ins kbd li map ol p pre q s samp small span strike
    strong sub sup table tbody td tfoot th thead title tr tt u ul var xmp""".split()
FORBIDDEN_ATTRIBUTES = "id class accesskey data dynsrc tabindex".split()
LARGEST_FILE = 26214400
# The programs that it knows.
PROGRAMS = {"key": "secret", "sonvera & friends": "s/ö+cret=%"}


@functools.cache
def interface():
    """What the compiler makes of the interface, and what that needs."""
    with tempfile.TemporaryDirectory() as folder:
        source = pathlib.Path(__file__).with_suffix(".thrift")
        subprocess.run(["thrift", "--gen", "py", "-out", folder, source], check=True)
        sys.path.insert(0, folder)
        from edam import NoteStore, UserStore, ttypes
        from thrift.protocol import TBinaryProtocol
        from thrift.transport import TTransport
        sys.path.remove(folder)
    return NoteStore, UserStore, ttypes, TBinaryProtocol, TTransport


def user(code, parameter=None):
    types = interface()[2]
    return types.EDAMUserException(types.EDAMErrorCode._NAMES_TO_VALUES[code], parameter)


def fits(text, longest):
    """A title or name: no control characters, no blanks at its ends, not too long."""
    kinds = [unicodedata.category(character) for character in text]
    return 0 < len(text.encode("utf-16-le")) / 2 <= longest and not {"Cc", "Zl", "Zp"} & set(kinds) and \
        not (kinds[0] + kinds[-1]).count("Z")


def check_name(text, longest, parameter):
    if not text or not fits(text, longest):
        raise user("BAD_DATA_FORMAT", parameter)


def check_content(text):
    if len(text) > 5242880:
        raise user("BAD_DATA_FORMAT", "Note.content")
    if DOCUMENT_TYPE not in text:
        raise user("ENML_VALIDATION", "The document type is missing")
    parser = xml.etree.ElementTree.XMLParser()
    parser.entity.update({name: chr(value) for name, value in html.entities.name2codepoint.items()})
    try:
        root = xml.etree.ElementTree.fromstring(text.encode(), parser)
    except xml.etree.ElementTree.ParseError as error:
        raise user("ENML_VALIDATION", str(error))
    if root.tag != "en-note":
        raise user("ENML_VALIDATION", f'Element type "{root.tag}" must not be the root')
    for element in root.iter():
        if element.tag not in ELEMENTS:
            raise user("ENML_VALIDATION", f'Element type "{element.tag}" must be declared')
        for name in element.attrib:
            if name in FORBIDDEN_ATTRIBUTES or name.startswith("on"):
                raise user("ENML_VALIDATION", f'Attribute "{name}" must be declared for element type "{element.tag}"')
        if element.tag == "en-media" and not {"hash", "type"} <= element.attrib.keys():
            raise user("ENML_VALIDATION", 'An attribute is required for element type "en-media"')


def without(record, *fields):
    """A copy that lacks the fields."""
    record = copy.copy(record)
    for field in fields:
        setattr(record, field, None)
    return record


def changed(record, changes, ignored=()):
    """The record with all that the changes have."""
    record = copy.copy(record)
    for field, value in vars(changes).items():
        if value is not None and field not in ignored:
            setattr(record, field, value)
    return record


class Service:
    hosts = ("www.evernote.com",)
    page_size = 250

    def __init__(self):
        self.tokens = Tokens()
        self.questions = {}
        self.refusals = []
        self.late = []
        self.notebooks, self.tags, self.notes = {}, {}, {}
        self.count = 0

    def answer(self, request):
        if request.path == "/oauth":
            return self.give_token(request)
        if request.path == "/OAuth.action" and request.query.get("oauth_token") in self.questions:
            return self.come_back(request.query)
        stores = {STORE: 0, "/edam/user": 1}
        if request.path not in stores or request.method != "POST":
            return 404, {}, "Not found"
        if request.headers.get("Content-Type") != "application/x-thrift":
            return 415, {}, "Only application/x-thrift"
        protocol, transport = interface()[3:]
        question, answer = transport.TMemoryBuffer(request.body), transport.TMemoryBuffer()
        reading, writing = (protocol.TBinaryProtocol(one, strictRead=False, strictWrite=False)
            for one in (question, answer))
        # Names in headers without a version come as bytes.
        begin = reading.readMessageBegin

        def begin_message():
            name, kind, sequence = begin()
            name = name.decode() if isinstance(name, bytes) else name
            self.requests.append(name)
            self.call = name
            return name, kind, sequence

        reading.readMessageBegin = begin_message
        self.address = request.address(request.host, STORE)
        if not self.notebooks:
            self.add_notebook("Notes", True)
        self.is_lost = False
        interface()[stores[request.path]].Processor(self).process(reading, writing)
        if self.is_lost:
            raise ConnectionError("The answer is lost")
        return 200, {"Content-Type": "application/x-thrift"}, answer.getvalue()

    # Signing in: a question is a token that waits for its user's answer.

    def give_token(self, request):
        from oauthlib.oauth1.rfc5849 import signature
        fields = dict(signature.collect_parameters(headers={"Authorization": request.headers["Authorization"]},
            exclude_oauth_signature=False)) | request.query
        question = self.questions.get(fields.get("oauth_token"), {})
        signed = types.SimpleNamespace(http_method=request.method, uri=request.address(request.host, request.path),
            signature=fields.pop("oauth_signature"), params=list(fields.items()))
        if not signature.verify_hmac_sha1(signed, PROGRAMS.get(fields["oauth_consumer_key"], "?"), question.get("secret", "")):
            return 401, {}, "oauth_problem=signature_invalid"
        if "oauth_callback" in fields:
            token = f"friends.{secrets.token_hex(8)}"
            self.questions[token] = {"secret": secrets.token_hex(8), "verifier": secrets.token_hex(8),
                "callback": fields["oauth_callback"], **self.tokens.visitor}
            return 200, {}, urllib.parse.urlencode({"oauth_token": token, "oauth_callback_confirmed": "true",
                "oauth_token_secret": self.questions[token]["secret"]})
        if not question or fields.get("oauth_verifier") != question["verifier"]:
            return 401, {}, "oauth_problem=token_rejected"
        del self.questions[fields["oauth_token"]]
        number = self.number()
        token = f"S=s1:U={number}:H={secrets.token_hex(16)}"
        self.tokens.access[token] = request.user = question["user"]
        return 200, {}, urllib.parse.urlencode({"oauth_token": token, "oauth_token_secret": "", "edam_userId": number,
            "edam_noteStoreUrl": request.address(request.host, STORE),
            "edam_webApiUrlPrefix": request.address(request.host, "/shard/s1/")})

    def come_back(self, query):
        question = self.questions[query["oauth_token"]]
        answer = {"oauth_token": query.get("instead", query["oauth_token"])}
        if not question.get("denies"):
            answer["oauth_verifier"] = question["verifier"]
        return 302, {"Location": question["callback"] + "?" + urllib.parse.urlencode(answer)}, ""

    # Calls

    def check(self, token):
        types = interface()[2]
        if {"overdue": True} in self.refusals:
            self.refusals.remove({"overdue": True})
            while self.late:
                self.update_note(self.late.pop(0))
        self.is_late = False
        for one in self.refusals:
            if one["call"] == self.call:
                one["times"] = one.get("times", 1) - 1
                if one["times"] <= 0:
                    self.refusals.remove(one)
                if "lost" in one or "late" in one:
                    self.is_lost, self.is_late = True, "late" in one
                    break
                if "seconds" in one:
                    code = types.EDAMErrorCode._NAMES_TO_VALUES[one["code"]]
                    raise types.EDAMSystemException(code, None, one["seconds"])
                raise user(one["code"], one.get("parameter"))
        if token not in self.tokens.access:
            # Who has no refresh token any more has withdrawn the right to the account.
            was_given = token and re.fullmatch(r"t\d*", token) and self.tokens.refresh
            raise user("AUTH_EXPIRED" if was_given else "INVALID_AUTH", "authenticationToken")

    def find(self, items, guid, identifier):
        if not guid:
            raise user("BAD_DATA_FORMAT", identifier)
        if guid not in items:
            raise interface()[2].EDAMNotFoundException(identifier, guid)
        return items[guid]

    def number(self):
        self.count += 1
        return self.count

    def now(self):
        return int(time.time() * 1000)

    # Notebooks

    def add_notebook(self, name, is_default=False):
        guid = str(uuid.uuid4())
        self.notebooks[guid] = interface()[2].Notebook(guid, name, self.number(), is_default, self.now(), self.now(),
            published=False)
        return self.notebooks[guid]

    def check_free(self, items, record, parameter):
        if any(one.name.lower() == record.name.lower() and one.guid != record.guid for one in items.values()):
            raise user("DATA_CONFLICT", parameter)

    def listNotebooks(self, token):
        self.check(token)
        return list(self.notebooks.values())

    def getNotebook(self, token, guid):
        self.check(token)
        return self.find(self.notebooks, guid, "Notebook.guid")

    def getDefaultNotebook(self, token):
        self.check(token)
        return next(one for one in self.notebooks.values() if one.defaultNotebook)

    def createNotebook(self, token, notebook):
        self.check(token)
        check_name(notebook.name, 100, "Notebook.name")
        self.check_free(self.notebooks, notebook, "Notebook.name")
        if len(self.notebooks) >= 250:
            raise user("LIMIT_REACHED", "Notebook")
        return self.add_notebook(notebook.name)

    def updateNotebook(self, token, notebook):
        self.check(token)
        present = self.find(self.notebooks, notebook.guid, "Notebook.guid")
        if notebook.name is not None:
            check_name(notebook.name, 100, "Notebook.name")
            self.check_free(self.notebooks, notebook, "Notebook.name")
        self.notebooks[notebook.guid] = changed(present, notebook, ("serviceCreated", "serviceUpdated"))
        self.notebooks[notebook.guid].serviceUpdated = self.now()
        return self.number()

    def expungeNotebook(self, token, guid):
        self.check(token)
        raise user("PERMISSION_DENIED", "Notebook")

    # Tags

    def listTags(self, token):
        self.check(token)
        return list(self.tags.values())

    def getTag(self, token, guid):
        self.check(token)
        return self.find(self.tags, guid, "Tag.guid")

    def createTag(self, token, tag):
        self.check(token)
        check_name(tag.name, 100, "Tag.name")
        if "," in tag.name:
            raise user("BAD_DATA_FORMAT", "Tag.name")
        self.check_free(self.tags, tag, "Tag.name")
        guid = str(uuid.uuid4())
        self.tags[guid] = interface()[2].Tag(guid, tag.name, tag.parentGuid, self.number())
        return self.tags[guid]

    # Notes

    def findNotesMetadata(self, token, filter, offset, maxNotes, resultSpec):
        self.check(token)
        types = interface()[2]
        if not 0 <= offset <= 100000 or not 0 <= maxNotes <= 100000:
            raise user("BAD_DATA_FORMAT", "offset" if maxNotes else "maxNotes")
        if len(filter.words or "") > 1024:
            raise user("BAD_DATA_FORMAT", "NoteFilter.words")
        if filter.notebookGuid:
            self.find(self.notebooks, filter.notebookGuid, "Notebook.guid")
        # Blanks part what is looked for, quotes hold it together, and a minus stands before what is unwanted.
        wanted = re.findall(r'(-?)(?:"([^"]*)"|([^\s"]+))', filter.words or "")
        found = []
        for note in self.notes.values():
            text = f" {' '.join(re.findall(chr(92) + 'w+', note.title + ' ' + re.sub('<[^>]*>', ' ', note.content)))} "
            has_all = all((f" {' '.join(re.findall(chr(92) + 'w+', phrase or word))} ".lower() in text.lower()) != bool(minus)
                for minus, phrase, word in wanted if re.search(r"\w", phrase or word))
            if note.active != bool(filter.inactive) and has_all and \
                    filter.notebookGuid in (None, note.notebookGuid) and \
                    set(filter.tagGuids or []) <= set(note.tagGuids or []):
                found.append(note)
        keys = {1: "created", 4: "updateSequenceNum", 5: "title"}
        found.sort(key=lambda note: getattr(note, keys.get(filter.order, "updated")), reverse=not filter.ascending)
        answer = []
        for note in found[offset:offset + min(maxNotes, self.page_size)]:
            largest = max(note.resources or [], key=lambda one: one.data.size, default=None)
            values = {**vars(note), "largestResourceMime": largest and largest.mime,
                "largestResourceSize": largest and largest.data.size}
            answer.append(types.NoteMetadata(guid=note.guid, **{name: value for name, value in values.items()
                if getattr(resultSpec, "include" + name[0].upper() + name[1:], False)}))
        return types.NotesMetadataList(offset, len(found), answer, searchContextBytes=b"\xff\x00", updateCount=self.count)

    def answered(self, note, content=False, data=False):
        """As the flags of the call want it."""
        note = note if content else without(note, "content")
        if note.resources:
            note = copy.copy(note)
            note.resources = [self.answered_resource(one, data) for one in note.resources]
        return note

    def answered_resource(self, resource, data, attributes=True):
        resource = resource if attributes else without(resource, "attributes")
        if not data:
            resource = copy.copy(resource)
            resource.data = without(resource.data, "body")
        return resource

    def check_note(self, note):
        """And puts its resources in order."""
        check_name(note.title, 255, "Note.title")
        if note.content is not None:
            check_content(note.content)
            note.contentHash = hashlib.md5(note.content.encode()).digest()
            note.contentLength = len(note.content)
        if note.notebookGuid is not None:
            self.find(self.notebooks, note.notebookGuid, "Note.notebookGuid")
        for guid in note.tagGuids or []:
            self.find(self.tags, guid, "Note.tagGuids")
        if len(note.tagGuids or []) > 100:
            raise user("LIMIT_REACHED", "Note.tagGuids")
        if len(note.resources or []) > 1000:
            raise user("LIMIT_REACHED", "Note.resources")

    def new_resources(self, note, present=()):
        """The note's list, with what is there already instead of what only stands for it."""
        known = {one.guid: one for one in present}
        answer = []
        for one in note.resources or []:
            if one.guid in known:
                answer.append(known[one.guid])
                continue
            if not one.data or one.data.body is None:
                raise user("DATA_REQUIRED", "Resource.data")
            self.check_resource(one)
            digest = hashlib.md5(one.data.body).digest()
            if one.data.bodyHash not in (None, digest):
                raise user("BAD_DATA_FORMAT", "Data.bodyHash")
            if len(one.data.body) > LARGEST_FILE:
                raise user("LIMIT_REACHED", "Resource.data.size")
            one = copy.deepcopy(one)
            one.guid, one.noteGuid, one.active, one.updateSequenceNum = str(uuid.uuid4()), note.guid, True, self.number()
            one.data.bodyHash, one.data.size = digest, len(one.data.body)
            answer.append(one)
        if sum(one.data.size for one in answer) + (note.contentLength or 0) > LARGEST_FILE:
            raise user("LIMIT_REACHED", "Note.size")
        return answer

    def check_resource(self, resource):
        if not re.fullmatch(r"[A-Za-z]+/[A-Za-z0-9._+-]+", resource.mime or ""):
            raise user("BAD_DATA_FORMAT", "Resource.mime")
        name = resource.attributes and resource.attributes.fileName
        if name is not None and (len(name) > 4096 or not fits(name, 4096)):
            raise user("BAD_DATA_FORMAT", "ResourceAttributes.fileName")

    def getNote(self, token, guid, withContent, withResourcesData, withResourcesRecognition, withResourcesAlternateData):
        self.check(token)
        return self.answered(self.find(self.notes, guid, "Note.guid"), withContent, withResourcesData)

    def getNoteContent(self, token, guid):
        self.check(token)
        return self.find(self.notes, guid, "Note.guid").content

    def add_note(self, note):
        note.updateSequenceNum = self.number()
        self.notes[note.guid] = note
        return self.answered(note)

    def createNote(self, token, note):
        self.check(token)
        types = interface()[2]
        self.check_note(note)
        if note.content is None:
            raise user("BAD_DATA_FORMAT", "Note.content")
        note = copy.copy(note)
        note.guid, note.active, note.deleted = str(uuid.uuid4()), True, None
        note.notebookGuid = note.notebookGuid or self.getDefaultNotebook(token).guid
        note.created, note.updated = note.created or self.now(), note.updated or self.now()
        note.attributes = note.attributes or types.NoteAttributes()
        note.attributes.classifications, note.attributes.noteTitleQuality = {"a": "b"}, 3
        note.limits = types.NoteLimits(1000, 62914560)
        note.resources = self.new_resources(note)
        return self.add_note(note)

    def updateNote(self, token, note):
        self.check(token)
        return self.late.append(note) if self.is_late else self.update_note(note)

    def update_note(self, note):
        present = self.find(self.notes, note.guid, "Note.guid")
        self.check_note(note)
        updated = changed(present, note, ("active", "deleted", "resources"))
        if note.resources is not None:
            updated.resources = note.resources
            updated.resources = self.new_resources(updated, present.resources)
        if note.updated is None:
            updated.updated = self.now()
        return self.add_note(updated)

    def deleteNote(self, token, guid):
        self.check(token)
        note = self.find(self.notes, guid, "Note.guid")
        if not note.active:
            raise user("DATA_CONFLICT", "Note.guid")
        note.active, note.deleted = False, self.now()
        return self.number()

    def copyNote(self, token, noteGuid, toNotebookGuid):
        self.check(token)
        note = copy.deepcopy(self.find(self.notes, noteGuid, "Note.guid"))
        note.guid, note.notebookGuid = str(uuid.uuid4()), self.find(self.notebooks, toNotebookGuid, "Notebook.guid").guid
        for one in note.resources:
            one.guid, one.noteGuid = str(uuid.uuid4()), note.guid
        return self.add_note(note)

    # Resources

    def resources(self):
        return {one.guid: one for note in self.notes.values() for one in note.resources}

    def getResource(self, token, guid, withData, withRecognition, withAttributes, withAlternateData):
        self.check(token)
        return self.answered_resource(self.find(self.resources(), guid, "Resource.guid"), withData, withAttributes)

    def updateResource(self, token, resource):
        self.check(token)
        present = self.find(self.resources(), resource.guid, "Resource.guid")
        updated = changed(present, resource, ("guid", "noteGuid", "data", "active", "recognition", "alternateData"))
        self.check_resource(updated)
        vars(present).update(vars(updated))
        return self.number()

    def getResourceData(self, token, guid):
        self.check(token)
        return self.find(self.resources(), guid, "Resource.guid").data.body

    def getResourceByHash(self, token, noteGuid, contentHash, withData, withRecognition, withAlternateData):
        self.check(token)
        note = self.find(self.notes, noteGuid, "Note.guid")
        hashes = {one.data.bodyHash.hex(): one for one in note.resources}
        return self.answered_resource(self.find(hashes, contentHash.hex(), "Resource.bodyHash"), withData, False)

    # The user store

    def checkVersion(self, clientName, edamVersionMajor, edamVersionMinor):
        return edamVersionMajor == 1 and edamVersionMinor <= 28

    def getNoteStoreUrl(self, token):
        self.check(token)
        return self.address
