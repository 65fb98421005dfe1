"""
Keeps the keyboard from the next window that is made in the size given, and prints its number. There is some time before the
window is shown; only then does the window manager look at its hints. At the end of the input, no window is awaited any more.
"""
import ctypes
import select
import sys

CHILDREN_CHANGE = 1 << 19
CREATED = 16
INPUT_HINT = 1


class Hints(ctypes.Structure):
    _fields_ = [("flags", ctypes.c_long), ("input", ctypes.c_int), ("others", ctypes.c_long * 8)]


x11 = ctypes.CDLL("libX11.so.6")
x11.XOpenDisplay.restype = ctypes.c_void_p
x11.XDefaultRootWindow.restype = ctypes.c_ulong
x11.XGetWMHints.restype = x11.XAllocWMHints.restype = ctypes.POINTER(Hints)
display = ctypes.c_void_p(x11.XOpenDisplay(None) or sys.exit("no display"))
size = [int(length) for length in sys.argv[1:3]]


def next_window():
    event = (ctypes.c_long * 24)()
    numbers = ctypes.cast(event, ctypes.POINTER(ctypes.c_int))
    while True:
        while x11.XPending(display):
            x11.XNextEvent(display, event)
            # A scale that is no whole number is rounded.
            if numbers[0] == CREATED and all(abs(a - b) <= 1 for a, b in zip(numbers[14:16], size)):
                return ctypes.c_ulong(event[5])
        if sys.stdin in select.select([x11.XConnectionNumber(display), sys.stdin], [], [])[0]:
            sys.exit()


x11.XSelectInput(display, ctypes.c_ulong(x11.XDefaultRootWindow(display)), ctypes.c_long(CHILDREN_CHANGE))
x11.XSync(display, 0)
print("ready", flush=True)
window = next_window()
hints = x11.XGetWMHints(display, window) or x11.XAllocWMHints()
hints[0].flags |= INPUT_HINT
hints[0].input = False
x11.XSetWMHints(display, window, hints)
x11.XSync(display, 0)
print(window.value)
