"""Tries helper.py against GNOME's real portal, on a headless desktop of its own. By hand, after a change to the helper:

    dbus-run-session /usr/bin/python3 -I test/peers/portal/tryRealPortal.py FRAME.png

It needs: mutter pipewire wireplumber xdg-desktop-portal xdg-desktop-portal-gnome gstreamer1.0-pipewire libgl1-mesa-dri
gstreamer1.0-plugins-base gstreamer1.0-plugins-good gir1.2-gstreamer-1.0 at-spi2-core gir1.2-atspi-2.0 gir1.2-gtk-3.0
"""
import json
import os
import shutil
import subprocess
import sys
import tempfile
import time
from pathlib import Path

HELPER = Path(__file__).parents[3] / "src/main/desktopControl/portal/helper.py"
FIELD = """
import gi, sys
gi.require_version("Gtk", "3.0")
from gi.repository import Gtk
window, field = Gtk.Window(title="Field"), Gtk.Entry()
field.connect("activate", lambda _: open(sys.argv[1], "w").write(field.get_text()))
window.add(field); window.maximize(); window.show_all(); Gtk.main()
"""
TEXT = "Hello, Wayland / 42"

home = Path(tempfile.mkdtemp())
os.environ.pop("DISPLAY", None)
os.environ.update(HOME=str(home), XDG_RUNTIME_DIR=str(home), WAYLAND_DISPLAY="wayland-0")
os.environ.update(XDG_CURRENT_DESKTOP="GNOME", GSK_RENDERER="cairo")
started = []


def start(*command, **streams):
    started.append(subprocess.Popen(command, **{"stdout": subprocess.DEVNULL, "stderr": subprocess.DEVNULL, **streams}))
    return started[-1]


def until(what, look):
    for _ in range(600):
        if found := look():
            return found
        time.sleep(0.1)
    sys.exit(f"waited in vain for {what}")


def serve(name, *command):
    start(*command)
    ask = ["dbus-send", "--print-reply", "--dest=org.freedesktop.DBus", "/", "org.freedesktop.DBus.NameHasOwner"]
    until(name, lambda: b"true" in subprocess.check_output([*ask, f"string:{name}"]))


def controls(parent):
    for child in filter(None, map(parent.get_child_at_index, range(parent.get_child_count()))):
        child.clear_cache()
        yield child
        yield from controls(child)


def press(what, fits):
    def find():
        desktop = Atspi.get_desktop(0)
        desktop.clear_cache()
        return [it for it in controls(desktop) if fits(it) and it.get_action_iface() and it.get_n_actions()]

    until(what, find)[0].do_action(0)


def send(op, **args):
    print(json.dumps({"id": 1, "op": op, **args}), file=helper.stdin, flush=True)


def reply():
    answer = json.loads(helper.stdout.readline())
    print(answer)
    assert answer.get("ok", True)
    return answer


def request(op, **args):
    send(op, **args)
    return reply()


def share(interaction):
    send("start")
    if interaction:
        press("the switch", lambda it: it.get_role_name() in ("check box", "toggle button") and "nteraction" in it.get_name())
    press("Share", lambda it: it.get_name().endswith("Share") and "button" in it.get_role_name())
    return reply()


try:
    subprocess.run(["dbus-update-activation-environment", "--all"], check=True)
    start("pipewire")
    until("PipeWire", (home / "pipewire-0").exists)
    start("wireplumber")
    for _ in range(5):  # now ids and serial numbers differ, as on a desktop in use
        subprocess.run(["pw-cli", "create-node", "spa-node-factory", "factory.name=support.node.driver"], capture_output=True)
    serve("org.gnome.Mutter.ScreenCast", "mutter", "--headless", "--wayland", "--no-x11", "--virtual-monitor", "1280x800")
    serve("org.freedesktop.impl.portal.desktop.gnome", "/usr/libexec/xdg-desktop-portal-gnome")
    serve("org.freedesktop.portal.Documents", "/usr/libexec/xdg-document-portal")  # so that it ends with us
    serve("org.freedesktop.portal.Desktop", "/usr/libexec/xdg-desktop-portal")

    import gi

    gi.require_version("Atspi", "2.0")
    from gi.repository import Atspi

    helper = start(sys.executable, "-I", HELPER, stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
    reply()
    request("hello")
    assert share(interaction=False)["devices"] == 0
    node = share(interaction=True)["streams"][0]["node"]
    typed = home / "typed"
    start(sys.executable, "-I", "-c", FIELD, typed)
    time.sleep(3)  # without a keyboard, the window cannot tell that it has the focus
    request("motion", node=node, x=600, y=400)
    request("type", text=TEXT + "\r\n")
    print("typed:", until("the text", lambda: typed.exists() and typed.read_text()))
    request("frame", node=node, path=sys.argv[1])
    assert typed.read_text() == TEXT
finally:
    for process in reversed(started):
        process.terminate()
        process.wait()
    shutil.rmtree(home, ignore_errors=True)
