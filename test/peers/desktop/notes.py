"""A small GTK program that prints, as JSON lines, what happens to it. Its arguments are the titles of more windows."""
import json
import sys

import gi

gi.require_version("Gtk", "3.0")
from gi.repository import Gdk, Gtk


def tell(**event):
    print(json.dumps(event), flush=True)


def named(widget, name):
    widget.get_accessible().set_name(name)
    return widget


for title in sys.argv[1:]:
    Gtk.Window(title=title).show_all()

window = Gtk.Window(title="Notes", default_width=500, default_height=400)
window.move(300, 300)
box = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
window.add(box)
for label in ("New note", "Delete note"):
    button = Gtk.Button(label=label)
    button.connect("clicked", lambda pressed: tell(click=pressed.get_label()))
    box.add(button)
box.add(named(Gtk.Entry(visibility=False), "Password"))
body = named(Gtk.TextView(vexpand=True, wrap_mode=Gtk.WrapMode.CHAR), "Body")
body.get_buffer().connect("changed", lambda buffer: tell(text=buffer.props.text))
box.add(body)


def on_key(_, event):
    if event.state & Gdk.ModifierType.CONTROL_MASK:
        tell(key="ctrl+" + Gdk.keyval_name(event.keyval))


window.connect("key-press-event", on_key)
window.show_all()
Gtk.main()
