"""Prints the controls of a window as JSON. Its title comes on standard input; none means the active window."""
import json
import sys

try:
    import gi

    gi.require_version("Atspi", "2.0")
    from gi.repository import Atspi
except (ImportError, ValueError):
    sys.exit(3)  # the driver says what to install

LIMIT = int(sys.argv[1])
MAX_DEPTH = 14


def children(node):
    try:
        for index in range(node.get_child_count()):
            child = node.get_child_at_index(index)
            if child:
                yield child
    except Exception:
        return  # it has gone meanwhile


def pick_frame(title):
    similar = None
    for application in children(Atspi.get_desktop(0)):
        for frame in children(application):
            try:
                name = frame.get_name() or ""
                if (name == title) if title else frame.get_state_set().contains(Atspi.StateType.ACTIVE):
                    return frame
                if title and title in name and not similar:
                    similar = frame
            except Exception:
                continue
    return similar


def walk(parent, depth, found):
    for node in children(parent):
        if len(found) >= LIMIT:
            return
        try:
            states = node.get_state_set()
            if not states.contains(Atspi.StateType.SHOWING):
                continue
            role = node.get_role_name()
            box = node.get_extents(Atspi.CoordType.SCREEN)
            found.append({
                "role": role,
                "name": node.get_name() or "",
                "x": box.x,
                "y": box.y,
                "w": box.width,
                "h": box.height,
                "enabled": states.contains(Atspi.StateType.SENSITIVE),
                "password": role == "password text",
            })
        except Exception:
            continue
        if depth < MAX_DEPTH:
            walk(node, depth + 1, found)


elements = []
window = pick_frame(sys.stdin.buffer.read().decode("utf-8", "replace").strip())
if window:
    walk(window, 1, elements)
print(json.dumps(elements))
