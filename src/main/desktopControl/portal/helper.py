"""Speaks to the XDG desktop portal for the app: one JSON object a line on standard input and output (transport.ts).

It keeps one Remote Desktop session, and ends when its input does: so also when the app is killed.
The tests have a stand-in for the portal; after a change here, run test/peers/portal/tryRealPortal.py against GNOME's own.
"""
import ctypes
import itertools
import json
import os
import random
import sys
import time


def emit(message):
    print(json.dumps(message), flush=True)


def fatal(message):
    emit({"event": "fatal", "message": message})
    sys.exit(3)


try:
    import gi
    from gi.repository import Gio, GLib
except Exception as error:
    fatal(f"PyGObject (python3-gi) is missing: {error}")

try:
    gi.require_version("Gst", "1.0")
    from gi.repository import Gst

    Gst.init(None)
    can_frame = all(Gst.ElementFactory.find(name) for name in ("pipewiresrc", "pngenc"))
except Exception:
    can_frame = False

try:
    bus = Gio.bus_get_sync(Gio.BusType.SESSION, None)
except GLib.Error as error:
    fatal(f"the session bus cannot be reached: {error.message}")

try:
    xkb = ctypes.CDLL("libxkbcommon.so.0")
    xkb.xkb_keysym_from_name.argtypes = [ctypes.c_char_p, ctypes.c_int]
    xkb.xkb_utf32_to_keysym.argtypes = [ctypes.c_uint32]
except (OSError, AttributeError):
    xkb = None

SERVICE = "org.freedesktop.portal.Desktop"
DESKTOP = "/org/freedesktop/portal/desktop"
PORTAL = "org.freedesktop.portal."
SENDER = bus.get_unique_name()[1:].replace(".", "_")
CALL_MS = 5000
KEYBOARD_AND_POINTER, UNTIL_REVOKED, MONITORS = 3, 2, 1

session = None
session_with_keyboard = None
counter = itertools.count(1)


class Failure(Exception):
    def __init__(self, message, code="failed"):
        super().__init__(message)
        self.code = code


def new_token():
    return f"evu{next(counter)}_{random.randint(0, 2**30)}"


def call(interface, method, arguments=None, path=DESKTOP):
    return bus.call_sync(SERVICE, path, interface, method, arguments, None, 0, CALL_MS, None).unpack()


def subscribe(interface, signal, path, listener):
    return bus.signal_subscribe(SERVICE, PORTAL + interface, signal, path, None, 0, lambda *got: listener(got[5]))


def live_session():
    if session is None:
        raise Failure("no-session", "no-session")
    return session


# An operation that has to wait is a generator. It yields a function that starts the work and is given `resume`, to be
# called once with the result or a Failure. Meanwhile the loop handles other requests.


def ask(interface, method, signature, *arguments, **options):
    """A request that the portal answers by a signal, perhaps after a dialog."""

    def begin(resume):
        token = new_token()

        def finish(result):
            bus.signal_unsubscribe(subscription)
            resume(result)

        def answered(parameters):
            code, results = parameters.unpack()
            why = "the user cancelled the dialog" if code == 1 else f"the portal refused (response {code})"
            finish(results if code == 0 else Failure(f"{method}: {why}", "denied" if code in (1, 2) else "failed"))

        def called(_, result):
            try:
                bus.call_finish(result)
            except GLib.Error as error:
                finish(Failure(f"{method}: {error.message or 'D-Bus error'}"))

        # Before the call: the portal may answer at once.
        subscription = subscribe("Request", "Response", f"{DESKTOP}/request/{SENDER}/{token}", answered)
        parameters = GLib.Variant(signature, (*arguments, {**options, "handle_token": GLib.Variant("s", token)}))
        bus.call(SERVICE, DESKTOP, PORTAL + interface, method, parameters, None, 0, -1, None, called)

    return begin


def version(interface):
    try:
        return call("org.freedesktop.DBus.Properties", "Get", GLib.Variant("(ss)", (PORTAL + interface, "version")))[0]
    except GLib.Error:
        return 0


def hello(_):
    return {
        "remoteDesktop": version("RemoteDesktop"),
        "screenCast": version("ScreenCast"),
        "screenshot": version("Screenshot"),
        "xkb": xkb is not None,
        "frame": can_frame,
    }


def close(_=None):
    global session
    closing, session = session, None
    if closing:
        call(PORTAL + "Session", "Close", path=closing)


def start(request):
    global session
    try:
        close()
    except GLib.Error:
        pass  # it is gone already
    created = yield ask("RemoteDesktop", "CreateSession", "(a{sv})", session_handle_token=GLib.Variant("s", new_token()))
    handle = created["session_handle"]

    def closed(_):
        global session
        if session == handle:
            session = None
            emit({"event": "closed"})

    subscribe("Session", "Closed", handle, closed)
    devices = {"types": GLib.Variant("u", KEYBOARD_AND_POINTER), "persist_mode": GLib.Variant("u", UNTIL_REVOKED)}
    if request.get("restoreToken"):
        devices["restore_token"] = GLib.Variant("s", request["restoreToken"])
    yield ask("RemoteDesktop", "SelectDevices", "(oa{sv})", handle, **devices)
    sources = {"types": GLib.Variant("u", MONITORS), "multiple": GLib.Variant("b", True)}
    yield ask("ScreenCast", "SelectSources", "(oa{sv})", handle, **sources)
    granted = yield ask("RemoteDesktop", "Start", "(osa{sv})", handle, "")
    session = handle
    streams = []
    for node, about in granted.get("streams", []):
        (x, y), (width, height) = about.get("position", (0, 0)), about.get("size", (0, 0))
        streams.append({"node": node, "x": x, "y": y, "width": width, "height": height})
    return {"devices": granted.get("devices", 0), "streams": streams, "restoreToken": granted.get("restore_token")}


def notify(method, signature, *values):
    call(PORTAL + "RemoteDesktop", method, GLib.Variant(f"(oa{{sv}}{signature})", (live_session(), {}, *values)))


def motion(request):
    notify("NotifyPointerMotionAbsolute", "udd", request["node"], float(request["x"]), float(request["y"]))


def button(request):
    motion(request)  # each time, as the person's hand may be on the mouse
    notify("NotifyPointerButton", "iu", request["button"], request["state"])


def axis(request):
    notify("NotifyPointerAxisDiscrete", "ui", request["axis"], request["steps"])


def need_keyboard():
    live_session()
    if xkb is None:
        raise Failure("libxkbcommon is missing")


def keysym_named(name):
    exact, any_case = 0, 1
    keysym = xkb.xkb_keysym_from_name(name.encode(), exact) or xkb.xkb_keysym_from_name(name.encode(), any_case)
    if not keysym and len(name) == 1:
        keysym = xkb.xkb_utf32_to_keysym(ord(name))  # "/" goes by the name of "slash"
    if not keysym:
        raise Failure(f'unknown key "{name}"')
    return keysym


def chord(keysyms):
    """Presses them in order and releases them in reverse; after a failure too, so that none stays down."""
    if keysyms:
        notify("NotifyKeyboardKeysym", "iu", keysyms[0], 1)
        try:
            chord(keysyms[1:])
        finally:
            notify("NotifyKeyboardKeysym", "iu", keysyms[0], 0)


def wake_keyboard():
    """GNOME makes a session's keyboard at its first key, and what is typed before the window has heard of it is lost."""
    global session_with_keyboard
    if session_with_keyboard != session:
        chord([keysym_named("Shift_L")])
        time.sleep(0.3)
        session_with_keyboard = session


def keys(request):
    need_keyboard()
    keysyms = [keysym_named(name) for name in request["names"]]
    wake_keyboard()
    chord(keysyms)


def type_text(request):
    need_keyboard()
    wake_keyboard()
    for character in request["text"].replace("\r\n", "\n"):
        name = {"\n": "Return", "\t": "Tab"}.get(character)
        chord([keysym_named(name) if name else xkb.xkb_utf32_to_keysym(ord(character))])


def screenshot(_):
    results = yield ask("Screenshot", "Screenshot", "(sa{sv})", "", interactive=GLib.Variant("b", False))
    return {"uri": results.get("uri")}


def frame(request):
    arguments = GLib.Variant("(oa{sv})", (live_session(), {}))
    if not can_frame:
        raise Failure("GStreamer with pipewiresrc is not installed", "unavailable")
    pipeline = Gst.parse_launch("pipewiresrc name=source ! videoconvert ! pngenc snapshot=true ! filesink name=file")
    pipeline.get_by_name("file").set_property("location", request["path"])
    source = pipeline.get_by_name("source")
    # The portal gives a node's id, which "path" takes. "target-object" takes its serial number, and the two are equal
    # only until the first client of PipeWire has left.
    source.set_property("path" if source.find_property("path") else "target-object", str(request["node"]))
    if source.find_property("always-copy"):
        source.set_property("always-copy", True)
    reply, descriptors = bus.call_with_unix_fd_list_sync(
        SERVICE, DESKTOP, PORTAL + "ScreenCast", "OpenPipeWireRemote", arguments, None, 0, CALL_MS, None, None
    )
    remote = descriptors.get(reply.unpack()[0])
    source.set_property("fd", remote)
    messages = pipeline.get_bus()
    messages.add_signal_watch()
    handlers = []

    def play(resume):
        ended = []

        def end(problem):
            if not ended:
                ended.append(True)
                resume(problem)

        handlers.append(messages.connect("message::eos", lambda *_: end(None)))
        handlers.append(messages.connect("message::error", lambda _, got: end(got.parse_error()[0].message)))
        GLib.timeout_add(request.get("timeoutMs", 8000), end, "no frame within the timeout")
        if pipeline.set_state(Gst.State.PLAYING) == Gst.StateChangeReturn.FAILURE:
            end("the pipeline did not start")

    try:
        problem = yield play
    finally:
        pipeline.set_state(Gst.State.NULL)
        for handler in handlers:
            messages.disconnect(handler)
        messages.remove_signal_watch()
        try:
            os.close(remote)
        except OSError:
            pass  # some versions of the source close it themselves
    if not problem and not (os.path.exists(request["path"]) and os.path.getsize(request["path"])):
        problem = "the stream ended without a frame"
    if problem:
        raise Failure(f"PipeWire frame: {problem}")


AT_ONCE = {"hello": hello, "motion": motion, "button": button, "axis": axis, "keys": keys, "type": type_text, "close": close}
WAITING = {"start": start, "screenshot": screenshot, "frame": frame}


def perform(request):
    op = request.get("op")
    if op in WAITING:
        return (yield from WAITING[op](request))
    if op in AT_ONCE:
        return AT_ONCE[op](request)
    raise Failure(f"unknown op {op}")


def handle(line):
    try:
        request = json.loads(line.decode("utf-8", "replace"))
        reply = {"id": request.get("id")}
    except (ValueError, AttributeError):
        return
    work = perform(request)

    def resume(result):
        try:
            begin = work.throw(result) if isinstance(result, Failure) else work.send(result)
            begin(resume)
        except StopIteration as done:
            emit({**reply, "ok": True, **(done.value or {})})
        except Exception as error:
            code = error.code if isinstance(error, Failure) else "failed"
            emit({**reply, "ok": False, "code": code, "message": getattr(error, "message", str(error))})

    resume(None)


unread = b""


def read(*_):
    global unread
    try:
        piece = os.read(0, 65536)
    except OSError:
        piece = b""
    if not piece:
        loop.quit()
        return False
    *lines, unread = (unread + piece).split(b"\n")
    for line in lines:
        handle(line)
    return True


os.umask(0o077)  # a frame shows everything on the screen
loop = GLib.MainLoop()
GLib.io_add_watch(0, GLib.PRIORITY_DEFAULT, GLib.IO_IN | GLib.IO_HUP | GLib.IO_ERR, read)
emit({"event": "ready"})
loop.run()
