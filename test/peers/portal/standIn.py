"""A desktop portal of version 2 on a real bus. It prints each call, and reads what the person does from its input."""
import json
import sys
from pathlib import Path

from gi.repository import Gio, GLib

PORTAL = "org.freedesktop.portal."
DESKTOP = "/org/freedesktop/portal/desktop"
METHODS = {
    "RemoteDesktop": {
        "CreateSession": "a{sv}",
        "SelectDevices": "o a{sv}",
        "Start": "o s a{sv}",
        "NotifyPointerMotionAbsolute": "o a{sv} u d d",
        "NotifyPointerButton": "o a{sv} i u",
        "NotifyPointerAxisDiscrete": "o a{sv} u i",
        "NotifyKeyboardKeysym": "o a{sv} i u",
    },
    "ScreenCast": {"SelectSources": "o a{sv}"},
    "Screenshot": {"Screenshot": "s a{sv}"},
    "Session": {"Close": ""},
}
MONITORS = [(41, (0, 0), (1920, 1080)), (42, (1920, 0), (1280, 1024))]

bus = Gio.bus_get_sync(Gio.BusType.SESSION, None)
session = token_given = None
tokens, dialogs = [], []


def serve(path, name):
    xml = '<property name="version" type="u" access="read"/>'
    for method, types in METHODS[name].items():
        arguments = "".join(f'<arg type="{it}" direction="in"/>' for it in types.split())
        result = '<arg type="o" direction="out"/>' if types.endswith("a{sv}") else ""
        xml += f'<method name="{method}">{arguments}{result}</method>'
    node = Gio.DBusNodeInfo.new_for_xml(f'<node><interface name="{PORTAL}{name}">{xml}</interface></node>')
    bus.register_object(path, node.interfaces[0], called, lambda *_: GLib.Variant("u", 2), None)


def grant(devices):
    tokens.append(f"token-{len(tokens) + 1}")
    streams = [(node, {"position": GLib.Variant("(ii)", at), "size": GLib.Variant("(ii)", size)}) for node, at, size in MONITORS]
    return {
        "devices": GLib.Variant("u", devices),
        "streams": GLib.Variant("a(ua{sv})", streams),
        "restore_token": GLib.Variant("s", tokens[-1]),
    }


def called(_bus, sender, _path, _interface, method, parameters, invocation):
    global session, token_given
    arguments = parameters.unpack()
    print(json.dumps({"method": method, "args": arguments}), flush=True)
    if not arguments or not isinstance(arguments[-1], dict):
        return invocation.return_value(None)
    options, caller = arguments[-1], sender[1:].replace(".", "_")
    request = f"{DESKTOP}/request/{caller}/{options['handle_token']}"
    invocation.return_value(GLib.Variant("(o)", (request,)))

    def respond(code, results):
        bus.emit_signal(sender, request, PORTAL + "Request", "Response", GLib.Variant("(ua{sv})", (code, results)))

    if method == "CreateSession":
        session = f"{DESKTOP}/session/{caller}/{options['session_handle_token']}"
        serve(session, "Session")
        respond(0, {"session_handle": GLib.Variant("s", session)})
    elif method == "Start" and token_given in tokens:
        respond(0, grant(3))
    elif method in ("Start", "Screenshot"):
        dialogs.append(respond)
        print(json.dumps({"method": "dialog", "args": [method]}), flush=True)
    else:
        token_given = options.get("restore_token") if method == "SelectDevices" else token_given
        respond(0, {})


def person(*_):
    line = sys.stdin.readline()
    if not line:
        sys.exit()
    does = json.loads(line)
    if "endSession" in does:
        bus.emit_signal(None, session, PORTAL + "Session", "Closed", GLib.Variant("(a{sv})", ({},)))
    elif "share" in does:
        dialogs.pop()(0, grant(does["share"]))
    elif "picture" in does:
        dialogs.pop()(0, {"uri": GLib.Variant("s", Path(does["picture"]).as_uri())})
    else:
        dialogs.pop()(1, {})
    return True


for interface in ("RemoteDesktop", "ScreenCast", "Screenshot"):
    serve(DESKTOP, interface)
Gio.bus_own_name_on_connection(bus, PORTAL + "Desktop", 0, lambda *_: print('{"method": "ready"}', flush=True), None)
GLib.io_add_watch(0, GLib.PRIORITY_DEFAULT, GLib.IO_IN | GLib.IO_HUP, person)
GLib.MainLoop().run()
