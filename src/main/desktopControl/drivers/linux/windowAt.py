"""
Prints the uppermost window at a point of the screen, and the one that holds a program's window: with most window managers
a frame around it. No title is read for that, as a program may write whatever it likes into its own.
"""
import ctypes
import sys

x11 = ctypes.CDLL("libX11.so.6")
x11.XOpenDisplay.restype = x11.XDefaultRootWindow.restype = ctypes.c_ulong
display = ctypes.c_void_p(x11.XOpenDisplay(None) or sys.exit("no display"))
root = ctypes.c_ulong(x11.XDefaultRootWindow(display))
x, y, number = map(int, sys.argv[1:])


def uppermost_window():
    window, there = ctypes.c_ulong(), ctypes.byref(ctypes.c_int())
    x11.XTranslateCoordinates(display, root, root, x, y, there, there, ctypes.byref(window))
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


print(uppermost_window(), holder_of(number))
