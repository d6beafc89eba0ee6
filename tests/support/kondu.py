"""A client of Kondu, as docs/inside/kondu.md describes it.

    with connect(phone.folder, "com.velmar.notewaved.system") as connection:
        connection.send({"method": "post", "version": 1, "name": "n", "object": "o"})

Numbers from 0 up are sent unsigned, unless they are wrapped in Signed.
"""

import os
import socket
import struct
import uuid
from collections import deque, namedtuple

LIMIT = 60  # seconds for each read and write
MESSAGE, CALL, REPLY, FAILURE, RELEASE, HELLO = range(1, 7)

Signed = namedtuple("Signed", "number")
Date = namedtuple("Date", "since1970")
Endpoint = namedtuple("Endpoint", "process token")
Archived = namedtuple("Archived", "class_name fields")
SendersObject = namedtuple("SendersObject", "number")
ReceiversObject = namedtuple("ReceiversObject", "number")
Frame = namedtuple("Frame", "kind object number values")

NULL, FALSE, TRUE, SIGNED, UNSIGNED, REAL, TEXT, BYTES, DATE, UUID, ARRAY, DICTIONARY, ENDPOINT, ARCHIVED, SENDERS, \
    RECEIVERS = (bytes([tag]) for tag in range(16))
_PLAIN = {SIGNED: ("<q", int), UNSIGNED: ("<Q", int), REAL: ("<d", float), DATE: ("<d", Date),
          ENDPOINT: ("<QQ", Endpoint), SENDERS: ("<Q", SendersObject), RECEIVERS: ("<Q", ReceiversObject)}
_TUPLE_TAGS = {Signed: SIGNED, Date: DATE, Endpoint: ENDPOINT, SendersObject: SENDERS, ReceiversObject: RECEIVERS}


class Failure(Exception):
    """A request went wrong; the argument holds the error's fields."""


def _counted(count, data):
    return struct.pack("<I", count) + data


def _string(data):
    return _counted(len(data), data)


def _entries(dictionary):
    return _counted(len(dictionary), b"".join(_string(key.encode()) + encode(each) for key, each in dictionary.items()))


def encode(value):
    if tag := _TUPLE_TAGS.get(type(value)):
        return tag + struct.pack(_PLAIN[tag][0], *value)
    match value:
        case None: return NULL
        case bool(): return TRUE if value else FALSE
        case int(): return encode(Signed(value)) if value < 0 else UNSIGNED + struct.pack("<Q", value)
        case float(): return REAL + struct.pack("<d", value)
        case str(): return TEXT + _string(value.encode())
        case bytes(): return BYTES + _string(value)
        case uuid.UUID(): return UUID + value.bytes
        case Archived(): return ARCHIVED + _string(value.class_name.encode()) + _entries(value.fields)
        case list(): return ARRAY + _counted(len(value), b"".join(map(encode, value)))
        case dict(): return DICTIONARY + _entries(value)
    raise TypeError(f"{value!r} cannot be sent")


class _Reader:
    def __init__(self, data):
        self.data, self.at = data, 0

    def take(self, size):
        self.at += size
        return self.data[self.at - size:self.at]

    def count(self):
        return int.from_bytes(self.take(4), "little")

    def text(self):
        return self.take(self.count()).decode()

    def entries(self):
        return {self.text(): self.value() for _ in range(self.count())}

    def value(self):
        tag = self.take(1)
        if tag in _PLAIN:
            layout, make = _PLAIN[tag]
            return make(*struct.unpack(layout, self.take(struct.calcsize(layout))))
        if tag == TEXT: return self.text()
        if tag == DICTIONARY: return self.entries()
        if tag == BYTES: return self.take(self.count())
        if tag == ARRAY: return [self.value() for _ in range(self.count())]
        if tag == UUID: return uuid.UUID(bytes=self.take(16))
        if tag == ARCHIVED: return Archived(self.text(), self.entries())
        return {NULL: None, FALSE: False, TRUE: True}[tag]


def decode_all(data):
    reader, values = _Reader(data), []
    while reader.at < len(data):
        values.append(reader.value())
    return values


def frame(kind, payload, object=0, number=0):
    return _string(struct.pack("<BQQ", kind, object, number) + payload)


class Connection:
    """Raises EOFError when the peer has gone."""

    def __init__(self, stream):
        stream.settimeout(LIMIT)
        self.socket = stream
        self.unasked = deque()  # the frames that came while a reply was awaited
        self._input = stream.makefile("rb")
        self._last_number = 0

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()

    def close(self):
        self._input.close()
        self.socket.close()

    def send(self, body):
        self.socket.sendall(frame(MESSAGE, encode(body)))

    def request(self, body):
        """Sends a message and answers the reply."""
        return self._ask(MESSAGE, [body], 0)[0]

    def tell(self, method, *arguments, object=0):
        """A one-way call."""
        self.socket.sendall(frame(CALL, b"".join(map(encode, [method, *arguments])), object))

    def call(self, method, *arguments, object=0):
        """Answers the list of results."""
        return self._ask(CALL, [method, *arguments], object)

    def receive(self):
        """The next frame that is no awaited reply."""
        return self.unasked.popleft() if self.unasked else self._read_frame()

    def _ask(self, kind, values, object):
        self._last_number += 1
        self.socket.sendall(frame(kind, b"".join(map(encode, values)), object, self._last_number))
        while (answer := self._read_frame()).kind not in (REPLY, FAILURE) or answer.number != self._last_number:
            self.unasked.append(answer)
        if answer.kind == FAILURE:
            raise Failure(answer.values[0].fields)
        return answer.values

    def _read(self, size):
        try:
            data = self._input.read(size)
        except ConnectionResetError:
            data = b""
        if len(data) < size:
            raise EOFError("the connection has ended")
        return data

    def _read_frame(self):
        length, kind, object, number = struct.unpack("<IBQQ", self._read(21))
        return Frame(kind, object, number, decode_all(self._read(length - 17)))


def open_line(device_folder):
    folder = os.open(device_folder, os.O_PATH | os.O_DIRECTORY)
    try:
        line = socket.socket(socket.AF_UNIX, socket.SOCK_SEQPACKET)
        line.settimeout(LIMIT)
        line.connect(f"/proc/self/fd/{folder}/launcher.sock")
        return line
    finally:
        os.close(folder)


def _adopted_line(device_folder, identifier):
    """As `device run` gets one; docs/inside/launcher.md describes it."""
    for request in {"op": "run", "identifier": identifier}, {"op": "adopt"}:
        with open_line(device_folder) as line:
            line.send(encode(request))
            answer, descriptors, _, _ = socket.recv_fds(line, 1 << 16, 1)
        if "error" in (fields := decode_all(answer)[0]):
            raise Failure(fields)
    return socket.socket(fileno=descriptors[0])


def connect(device_folder, service, identifier=None):
    """`service` is a name or an Endpoint. `identifier` names a manifest whose program is this very interpreter."""
    ours, theirs = socket.socketpair()
    with theirs, _adopted_line(device_folder, identifier) if identifier else open_line(device_folder) as line:
        key = "endpoint" if isinstance(service, Endpoint) else "service"
        socket.send_fds(line, [encode({"op": "connect", key: service})], [theirs.fileno()])
    return Connection(ours)


def notify_state(device_folder, name):
    """The state of a notify name, from the page that comes with the launcher's welcome."""
    wanted = 0xCBF29CE484222325
    for byte in name.encode():
        wanted = (wanted ^ byte) * 0x100000001B3 % (1 << 64)
    with open_line(device_folder) as line:
        line.send(encode({"op": "forget", "name": name}))
        with open(socket.recv_fds(line, 1 << 16, 1)[1][0], "rb", buffering=0) as page:
            slots = os.pread(page.fileno(), os.fstat(page.fileno()).st_size, 0)
    return next((state for hashed, state, _ in struct.iter_unpack("<QQQ", slots) if hashed == wanted), 0)
