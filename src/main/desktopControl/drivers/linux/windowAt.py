"""
Prints the uppermost window at a point of the screen, and the one that holds a program's window: with most window managers
a frame around it. No title is read for that, as a program may write whatever it likes into its own.
Without a point: "locked", if a window that is none of the manager's lies above the one in front and all corners. It takes
every key then, though the one beneath still counts as active. A launcher's or a menu's is smaller.
"""
import ctypes
import sys

x11 = ctypes.CDLL("libX11.so.6")
x11.XOpenDisplay.restype = x11.XDefaultRootWindow.restype = ctypes.c_ulong
display = ctypes.c_void_p(x11.XOpenDisplay(None) or sys.exit("no display"))
root = ctypes.c_ulong(x11.XDefaultRootWindow(display))
PROGRAM_RANGE = 2**21  # below it are the server's own, such as the one that desktops draw their effects on


def uppermost_window(x, y, of=root):
    window, there = ctypes.c_ulong(), ctypes.byref(ctypes.c_int())
    x11.XTranslateCoordinates(display, of, root, x, y, there, there, ctypes.byref(window))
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


def size_of(window):
    x, y, width, height = (ctypes.c_uint() for _ in range(4))
    parts = map(ctypes.byref, (ctypes.c_ulong(), x, y, width, height, ctypes.c_uint(), ctypes.c_uint()))
    x11.XGetGeometry(display, window, *parts)
    return width.value, height.value


def is_locked():
    front = next((ctypes.c_ulong(window) for window in listed(b"_NET_ACTIVE_WINDOW") if window), None)
    if not front:
        return False
    (width, height), (right, bottom) = size_of(front), (length - 1 for length in size_of(root))
    above = [uppermost_window(x, y) for x in (0, right) for y in (0, bottom)]
    above.append(uppermost_window(width // 2, height // 2, front))
    known = {holder_of(window) for window in listed(b"_NET_CLIENT_LIST")}
    return all(window >= PROGRAM_RANGE and window not in known for window in above)


if len(sys.argv) > 1:
    x, y, number = map(int, sys.argv[1:])
    print(uppermost_window(x, y), holder_of(number))
elif is_locked():
    print("locked")
