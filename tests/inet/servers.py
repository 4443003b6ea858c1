"""servers.py FOLDER: HTTP, HTTPS and FTP servers on the loopback address, until standard input ends.

They serve FOLDER/served; FOLDER/trusted.pem holds the certificates to trust. Prints a line
"name port" for each, then an empty one.
"""
import functools
import http.server
import logging
import os
import ssl
import subprocess
import sys
import threading
import time

from pyftpdlib.authorizers import DummyAuthorizer
from pyftpdlib.handlers import DTPHandler, FTPHandler
from pyftpdlib.ioloop import IOLoop
from pyftpdlib.servers import FTPServer

os.chdir(sys.argv[1])


class Pages(http.server.SimpleHTTPRequestHandler):
    met = set()

    def log_message(self, *_):
        pass

    def answer(self, code, headers, body=b"", text=None):
        self.send_response(code, text)
        for name, value in headers.items():
            self.send_header(name, value)
        self.end_headers()
        self.wfile.write(body)

    def do_GET(self):
        if self.path.startswith("/to/"):
            self.answer(302, {"Location": self.path[4:].replace("%5C", "\\")})
        elif self.path.startswith("/later/") and self.path in self.met:
            self.answer(302, {"Location": self.path[7:]})
        elif self.path.startswith("/parts-at/") and not self.path.endswith(".vlk"):
            self.answer(302, {"Location": self.path[10:]})
        elif self.path == "/away/book":
            self.answer(302, {"Location": "/beside.vlk"})
        elif self.path.startswith("/private/") and "Authorization" not in self.headers:
            self.answer(401, {"WWW-Authenticate": "Basic"})
        elif self.path in ("/cut", "/stall"):
            try:
                self.answer(200, {"Content-Length": 1000}, b"part")
                if self.path == "/stall":
                    self.rfile.read()
            finally:
                open("served/left", "w").close()
        elif self.path == "/drip":
            self.answer(200, {})
            while self.wfile.write(b"."):
                time.sleep(0.02)
        elif self.path == "/quotes":
            self.answer(200, {}, b"body", 'a"b\x94z\x95')
        elif self.path.startswith("/typed"):
            self.answer(200, {"Content-Type": 'a\x95\x93" & 1 & "b'}, b"body")
        else:
            if self.path.startswith("/later/"):
                self.met.add(self.path)
            if self.path.startswith(("/later/", "/parts-at/", "/private/")):
                self.path = self.path[self.path.rindex("/"):]
            super().do_GET()

    def do_POST(self):
        body = self.rfile.read(int(self.headers["Content-Length"]))
        lie = {"Content-Length": 1000} if self.path == "/cut" else {}
        self.answer(403 if self.path == "/refused" else 200, lie, f"{self.requestline} {self.headers['Content-Type']} ".encode() + body)


def start(name, port, serve):
    threading.Thread(target=serve, daemon=True).start()
    print(name, port)


def certificate(name, host, days, trusted):
    def openssl(line):
        subprocess.run(["openssl", *line.split()], check=True, capture_output=True)

    openssl(f"req -new -nodes -newkey ec -pkeyopt ec_paramgen_curve:P-256 -keyout {name}.key -out {name}.csr"
            f" -subj /O={name} -addext subjectAltName={host}")
    openssl(f"x509 -req -in {name}.csr -signkey {name}.key -copy_extensions copy -days {days} -out {name}.pem")
    if trusted:
        with open("trusted.pem", "a") as all_trusted, open(f"{name}.pem") as own:
            all_trusted.write(own.read())
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain(f"{name}.pem", f"{name}.key")
    return context


def web(name, context=None):
    server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), functools.partial(Pages, directory="served"))
    server.handle_error = lambda *_: None
    if context:
        server.socket = context.wrap_socket(server.socket, server_side=True)
    start(name, server.server_port, server.serve_forever)


def ftp(name, without=(), public=False):
    class Data(DTPHandler):
        def handle_read_event(self):
            if getattr(self.cmd_channel, "stored", "").endswith("stall"):
                self.del_channel()
            else:
                super().handle_read_event()

    class Handler(FTPHandler):
        dtp_handler = Data
        authorizer = DummyAuthorizer()
        auth_failed_timeout = 0.001
        proto_cmds = {verb: about for verb, about in FTPHandler.proto_cmds.items() if verb not in without}

        def _on_dtp_connection(self):
            # The library would close the connector with the next transfer, and cut off whoever has its number by then.
            self._dtp_connector = None
            super()._on_dtp_connection()

        def respond(self, text, **more):
            full = text.startswith("226") and getattr(self, "stored", "").endswith("too-much")
            self.stored = "" if full else getattr(self, "stored", "")
            super().respond("552 No room." if full else text, **more)

        def ftp_RETR(self, file):
            if not file.endswith(("cut", "stall")):
                return super().ftp_RETR(file)
            self.respond("150 Here it comes.")
            self.call_later(0.05, self.send_part, file.endswith("cut"))

        def send_part(self, cut):
            self.data_channel.send(b"part")
            if cut:
                self.data_channel.close()
                self.respond("226 Done.")

        def ftp_STOR(self, file, mode="w"):
            self.stored = file
            return super().ftp_STOR(file, mode)

    Handler.authorizer.add_user("anna", "secret", "served", perm="elradfmw")
    Handler.authorizer.add_user("b@c", "a/b?c#d", "served")
    if public:
        Handler.authorizer.add_anonymous("served")
    server = FTPServer(("127.0.0.1", 0), Handler, IOLoop())
    start(name, server.address[1], server.serve_forever)


logging.getLogger("pyftpdlib").addHandler(logging.NullHandler())
web("http")
web("https", certificate("good", "IP:127.0.0.1,DNS:ships-and-harbours.localhost", 2, True))
web("expired", certificate("expired", "IP:127.0.0.1", -1, True))
web("misnamed", certificate("misnamed", "DNS:elsewhere", 2, True))
web("unknown", certificate("unknown", "IP:127.0.0.1", 2, False))
ftp("ftp")
ftp("oldftp", without=["MLSD"])
ftp("publicftp", public=True)
print(flush=True)
sys.stdin.read()
os._exit(0)
