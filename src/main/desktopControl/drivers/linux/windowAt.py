"""
Prints the uppermost window at a point of the screen, and the one that holds a program's window: with most window managers
a frame around it. No title is read for that, as a program may write whatever it likes into its own.
Without a point: "locked", if windows that the manager neither has drawn nor manages lie above the one in front and all corners
of each monitor, and are none of its program. They take every key then, though the one beneath still counts as active. A
launcher's or a menu's is smaller.
"""
import ctypes
import sys

x11 = ctypes.CDLL("libX11.so.6")
x11.XOpenDisplay.restype = x11.XDefaultRootWindow.restype = ctypes.c_ulong
display = ctypes.c_void_p(x11.XOpenDisplay(None) or sys.exit("no display"))
root = ctypes.c_ulong(x11.XDefaultRootWindow(display))
PROGRAM_RANGE = 2**21  # below it are the server's own, such as the one that desktops draw their effects on


def uppermost_window(x, y, of=root, within=root):
    window, there = ctypes.c_ulong(), ctypes.byref(ctypes.c_int())
    x11.XTranslateCoordinates(display, of, within, x, y, there, there, ctypes.byref(window))
    return window.value


def holder_of(window):
    while True:
        parent, children, count = ctypes.c_ulong(), ctypes.c_void_p(), ctypes.c_uint()
        found = ctypes.byref(ctypes.c_ulong()), ctypes.byref(parent), ctypes.byref(children), ctypes.byref(count)
        x11.XQueryTree(display, ctypes.c_ulong(window), *found)  # ends this program when the window has just closed
        x11.XFree(children)
        if parent.value in (0, root.value):
            return window
        window = parent.value


def listed(name):
    atom, kind, form, count, more, found = x11.XInternAtom(display, name, 0), *(ctypes.c_ulong() for _ in range(4)), ctypes.c_void_p()
    results = map(ctypes.byref, (kind, form, count, more, found))
    x11.XGetWindowProperty(display, root, ctypes.c_ulong(atom), 0, 10_000, 0, 0, *results)
    return (ctypes.c_ulong * count.value).from_address(found.value)[:] if count.value else []


def middle_of(window):
    x, y, width, height = (ctypes.c_uint() for _ in range(4))
    parts = map(ctypes.byref, (ctypes.c_ulong(), x, y, width, height, ctypes.c_uint(), ctypes.c_uint()))
    x11.XGetGeometry(display, window, *parts)
    return width.value // 2, height.value // 2, window


class Monitor(ctypes.Structure):
    _fields_ = [("number", ctypes.c_int)] + [(name, ctypes.c_short) for name in ("x", "y", "width", "height")]


def corners():
    """Of the monitors: where they differ in size, a part of the screen is on none. Some lockers leave out the outermost pixel."""
    xinerama, count = ctypes.CDLL("libXinerama.so.1"), ctypes.c_int()  # xdotool needs it, too
    xinerama.XineramaQueryScreens.restype = ctypes.POINTER(Monitor)
    monitors = xinerama.XineramaQueryScreens(display, ctypes.byref(count))[: count.value]
    return [(x, y) for it in monitors for x in (it.x + 1, it.x + it.width - 2) for y in (it.y + 1, it.y + it.height - 2)]


def program_of(window):
    return window // PROGRAM_RANGE


def drawn_at(*point):
    window = uppermost_window(*point)
    is_servers = window and program_of(window) == 0  # a program may draw within it
    return uppermost_window(*point, within=ctypes.c_ulong(window)) if is_servers else window


def is_locked():
    front = next((window for window in listed(b"_NET_ACTIVE_WINDOW") if window), None)
    points = corners()
    if not front or not points:
        return False
    above = {drawn_at(*point) for point in [middle_of(ctypes.c_ulong(front)), *points]}
    windows = {holder_of(window) for window in [front, *listed(b"_NET_CLIENT_LIST")]}
    harmless = {0, *map(program_of, [front, *listed(b"_NET_SUPPORTING_WM_CHECK")])}
    return windows.isdisjoint(above) and harmless.isdisjoint(map(program_of, above))


if len(sys.argv) > 1:
    x, y, number = map(int, sys.argv[1:])
    print(uppermost_window(x, y), holder_of(number))
elif is_locked():
    print("locked")
