"""A desktop's session manager for one program, by the X session management protocol."""

import ctypes
import os
import select
from ctypes import CFUNCTYPE, POINTER, byref, c_char_p, c_int, c_ulong, c_void_p

ICE, SM = ctypes.CDLL("libICE.so.6"), ctypes.CDLL("libSM.so.6")
ICE.IceComposeNetworkIdList.restype = ICE.IceAcceptConnection.restype = SM.SmsGenerateClientID.restype = c_void_p
GLOBAL, LOCAL, BOTH = range(3)  # what is to be saved: the user's work, what brings the program back
NO_QUESTIONS, ANY_QUESTIONS = 0, 2


class Value(ctypes.Structure):
    _fields_ = [("length", c_int), ("bytes", c_void_p)]


class Property(ctypes.Structure):
    _fields_ = [("name", c_char_p), ("type", c_char_p), ("count", c_int), ("values", POINTER(Value))]


class SessionManager:
    """What the program has told lies in "properties"; "done" holds how each of its saves went."""

    _kept = []  # The libraries call those of the first one for all later ones.

    def __init__(self):
        self.program, self.properties, self.done = None, {}, []
        self.asks_another = self.lets_wait = False
        listeners, count, text = c_void_p(), c_int(), ctypes.create_string_buffer(256)
        welcomes = CFUNCTYPE(c_int, c_char_p)(lambda host: 1)
        heard = CFUNCTYPE(c_int, c_void_p, c_void_p, POINTER(c_ulong), POINTER(c_void_p), c_void_p)(self._hear)
        if not (SM.SmsInitialize(b"tests", b"1", heard, None, welcomes, len(text), text)
                and ICE.IceListenForConnections(byref(count), byref(listeners), len(text), text)):
            raise OSError(text.value.decode())
        self.close = lambda: ICE.IceFreeListenObjs(count, listeners)
        self._listeners = list((c_void_p * count.value).from_address(listeners.value))
        for listener in self._listeners:
            ICE.IceSetHostBasedAuthProc(c_void_p(listener), welcomes)
        address = ICE.IceComposeNetworkIdList(count, listeners)
        os.environ["SESSION_MANAGER"] = ctypes.string_at(address).decode()
        goes_on = CFUNCTYPE(None, c_void_p)(lambda connection: None)  # when the program has ended
        ICE.IceSetIOErrorHandler(goes_on)
        self._connections = []
        self._kept.extend([welcomes, heard, goes_on])

    def _hear(self, program, _, mask, callbacks, reason):
        def register(program, _, previous):
            SM.SmsRegisterClientReply(c_void_p(program), c_void_p(SM.SmsGenerateClientID(c_void_p(program))))
            self.program = c_void_p(program)
            return 1

        def let_ask(program, *_):
            self.lets_wait = self.asks_another
            if not self.lets_wait:
                SM.SmsInteract(c_void_p(program))

        def note(program, _, count, properties):
            for each in (POINTER(Property) * count).from_address(properties):
                values = [ctypes.string_at(v.bytes, v.length) for v in each[0].values[:each[0].count]]
                self.properties[each[0].name.decode()] = values

        kinds = [
            (register, c_int, c_void_p),
            (let_ask, None, c_int),
            (lambda *_: None, None, c_int),
            (lambda *_: None, None, c_int, c_int, c_int, c_int, c_int),
            (lambda program, _: SM.SmsSaveYourselfPhase2(c_void_p(program)), None),
            (lambda program, _, success: self.done.append(bool(success)), None, c_int),
            (lambda *_: None, None, c_int, c_void_p),
            (note, None, c_int, c_void_p),
            (lambda *_: None, None, c_int, c_void_p),
            (lambda *_: None, None),
        ]
        for place, (function, result, *arguments) in enumerate(kinds):
            callback = CFUNCTYPE(result, c_void_p, c_void_p, *arguments)(function)
            self._kept.append(callback)
            callbacks[2 * place] = ctypes.cast(callback, c_void_p)
        mask[0] = (1 << len(kinds)) - 1
        return 1

    def serve(self, seconds=0.05):
        """Hears what has come."""
        accepting = {ICE.IceGetListenConnectionNumber(c_void_p(each)): each for each in self._listeners}
        connected = {ICE.IceConnectionNumber(c_void_p(each)): each for each in self._connections}
        for ready in select.select([*accepting, *connected], [], [], seconds)[0]:
            if ready in accepting:
                self._connections.append(ICE.IceAcceptConnection(c_void_p(accepting[ready]), byref(c_int())))
            elif ICE.IceProcessMessages(c_void_p(connected[ready]), None, None) != 0:
                self._connections.remove(connected[ready])

    def save(self, what, ends, questions):
        self.done.clear()
        SM.SmsSaveYourself(self.program, what, ends, questions, 0)

    def go_on(self):
        SM.SmsShutdownCancelled(self.program)

    def end(self):
        SM.SmsDie(self.program)

    def crash(self):
        for each in self._connections:
            os.close(ICE.IceConnectionNumber(c_void_p(each)))
        self._connections.clear()
