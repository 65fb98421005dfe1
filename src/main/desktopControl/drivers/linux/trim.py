"""
Hides the upper part of a window for as long as the window is there: its number and the height in pixels are the arguments.
The browser gives its windows their shape anew whenever they are moved, so this waits for that.
"""
import ctypes
import sys

SHAPE_CHANGES = 1
STRUCTURE_CHANGES = 1 << 17
DESTROYED = 17
BOUNDS = 0
SUBTRACT = 3
WIDEST = 32767


class Rectangle(ctypes.Structure):
    _fields_ = [(name, ctypes.c_short) for name in ("x", "y", "width", "height")]


x11 = ctypes.CDLL("libX11.so.6")
shapes = ctypes.CDLL("libXext.so.6")
x11.XOpenDisplay.restype = ctypes.c_void_p
display = ctypes.c_void_p(x11.XOpenDisplay(None) or sys.exit("no display"))
window = ctypes.c_ulong(int(sys.argv[1]))
height = int(sys.argv[2])


def trim():
    (is_shaped, x, y, *_) = facts = [ctypes.c_int() for _ in range(10)]
    shapes.XShapeQueryExtents(display, window, *map(ctypes.byref, facts))
    if is_shaped.value and y.value >= height:
        return  # this was our own change
    hidden = Rectangle(0, 0, WIDEST, height)
    shapes.XShapeCombineRectangles(display, window, BOUNDS, 0, 0, ctypes.byref(hidden), 1, SUBTRACT, 0)


first_event = ctypes.c_int()
shapes.XShapeQueryExtension(display, ctypes.byref(first_event), ctypes.byref(ctypes.c_int()))
shapes.XShapeSelectInput(display, window, ctypes.c_ulong(SHAPE_CHANGES))
x11.XSelectInput(display, window, ctypes.c_long(STRUCTURE_CHANGES))
trim()
event = (ctypes.c_long * 24)()
kind = ctypes.cast(event, ctypes.POINTER(ctypes.c_int))
while kind[0] != DESTROYED:
    x11.XNextEvent(display, event)
    if kind[0] == first_event.value:
        trim()
