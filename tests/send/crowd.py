"""Many receivers at once: one server answers for all of them, and one socket announces them by multicast DNS."""

import contextlib
import resource
import selectors
import socket
import struct
import threading
import time

from receiver import certified

MULTICAST = ("224.0.0.251", 5353)
PTR, TXT, SRV, A = 12, 16, 33, 1
FLUSH, IN = 0x8000, 1


def name_of(*labels):
    return b"".join(bytes([len(label)]) + label.encode() for label in labels) + b"\0"


def record(name, kind, data, flush=FLUSH):
    return name + struct.pack(">HHIH", kind, flush | IN, 4500, len(data)) + data


HOST, SERVICE = name_of("crowd", "local"), name_of("_flicket", "_tcp", "local")


def records_of(identifier, port):
    instance = name_of(identifier, "_flicket", "_tcp", "local")
    return [record(instance, SRV, struct.pack(">HHH", 0, 0, port) + HOST), record(instance, TXT, b"\x09flags=487"),
            record(SERVICE, PTR, instance, flush=0)]


def packet_of(records):
    return struct.pack(">HHHHHH", 0, 0x8400, 0, len(records), 0, 0) + b"".join(records)


def names_asked_for(packet):
    """Those of the questions; none when the packet tells what its sender knows already."""
    questions, known = struct.unpack_from(">HH", packet, 4)
    at = 12
    for _ in range(0 if known or packet[2] & 0x80 else questions):
        labels, end = [], None
        while packet[at]:
            if packet[at] >= 0xC0:
                end = end or at + 2
                at = struct.unpack_from(">H", packet, at)[0] & 0x3FFF
            else:
                labels.append(packet[at:at + 1 + packet[at]])
                at += 1 + packet[at]
        at = (end or at + 1) + 4
        yield b"".join(labels) + b"\0"


def answer_questions(stream, identifiers, port, stop):
    services = {name_of(identifier, "_flicket", "_tcp", "local"): records_of(identifier, port) for identifier in identifiers}
    address = [record(HOST, A, socket.inet_aton("127.0.0.1"))]
    with selectors.DefaultSelector() as selector:
        selector.register(stream, selectors.EVENT_READ)
        while not stop.is_set():
            if not selector.select(0.1):
                continue
            for name in names_asked_for(stream.recv(1 << 16)):
                if name == SERVICE:
                    everything = address + sum(services.values(), [])
                    for begin in range(0, len(everything), 60):
                        stream.sendto(packet_of(everything[begin:begin + 60]), MULTICAST)
                        time.sleep(0.002)
                elif name == HOST or name in services:
                    stream.sendto(packet_of(services.get(name, address)), MULTICAST)


class Server:
    """Answers every request with that body, whatever it says."""

    def __init__(self, context, body):
        self.context, self.requests = context, 0
        self.answer = b"HTTP/1.1 200 OK\r\nContent-Length: %d\r\nConnection: close\r\n\r\n" % len(body) + body
        self.listener = socket.create_server(("127.0.0.1", 0), backlog=4096)

    def serve(self):
        with contextlib.suppress(OSError):
            while True:
                connection, _ = self.listener.accept()
                threading.Thread(target=self.serve_one, args=[connection], daemon=True).start()

    def serve_one(self, connection):
        with contextlib.suppress(OSError), self.context.wrap_socket(connection, server_side=True) as secured:
            secured.settimeout(60)
            secured.recv(1 << 16)
            self.requests += 1
            secured.sendall(self.answer)
            secured.recv(1 << 16)


@contextlib.contextmanager
def crowd(folder, count, body):
    resource.setrlimit(resource.RLIMIT_NOFILE, [resource.getrlimit(resource.RLIMIT_NOFILE)[1]] * 2)
    server, stop = Server(certified(folder), body), threading.Event()
    identifiers = [f"{number:012x}" for number in range(count)]
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as stream:
        stream.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        stream.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEPORT, 1)
        stream.bind(("", MULTICAST[1]))
        for option, value in [(socket.IP_MULTICAST_TTL, 255), (socket.IP_MULTICAST_IF, socket.inet_aton("127.0.0.1")),
                              (socket.IP_ADD_MEMBERSHIP, socket.inet_aton(MULTICAST[0]) + socket.inet_aton("127.0.0.1"))]:
            stream.setsockopt(socket.IPPROTO_IP, option, value)
        threads = [threading.Thread(target=server.serve, daemon=True),
                   threading.Thread(target=answer_questions,
                                    args=[stream, identifiers, server.listener.getsockname()[1], stop])]
        for thread in threads:
            thread.start()
        try:
            yield server
        finally:
            stop.set()
            threads[1].join()
            server.listener.close()
