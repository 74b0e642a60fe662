"""GNOME's compositor without a screen, and a user at the desktop's portal: he shares his screen with all
who ask, but the second.

    dbus-run-session -- python3 wayland_desktop.py FOLDER FD

writes the environment of its programs to FD, once it is ready."""
import os
import subprocess
import sys
import time

from gi.repository import Gio, GLib

folder, ready = sys.argv[1], int(sys.argv[2])
NAME = "org.freedesktop.impl.portal.desktop.test"
MUTTER = "org.gnome.Mutter.ScreenCast"
REQUEST = '<arg type="o"/><arg type="o"/><arg type="s"/>%s<arg type="a{sv}"/>' \
          '<arg type="u" direction="out"/><arg type="a{sv}" direction="out"/>'
SCREEN_CAST = Gio.DBusNodeInfo.new_for_xml(f"""<node>
    <interface name="org.freedesktop.impl.portal.ScreenCast">
        <method name="CreateSession">{REQUEST % ""}</method>
        <method name="SelectSources">{REQUEST % ""}</method>
        <method name="Start">{REQUEST % '<arg type="s"/>'}</method>
        <property name="AvailableSourceTypes" type="u" access="read"/>
        <property name="AvailableCursorModes" type="u" access="read"/>
        <property name="version" type="u" access="read"/>
    </interface></node>""").interfaces[0]

with open(f"{folder}/test.portal", "w") as file:
    file.write(f"[portal]\nDBusName={NAME}\nInterfaces=org.freedesktop.impl.portal.ScreenCast\nUseIn=test\n")
os.environ.update(XDG_RUNTIME_DIR=folder, XDG_DESKTOP_PORTAL_DIR=folder, XDG_CURRENT_DESKTOP="test",
                  HOME=folder, LIBGL_ALWAYS_SOFTWARE="1")
os.environ.pop("DISPLAY", None)
bus = Gio.bus_get_sync(Gio.BusType.SESSION)
asked = 0


def wait_for(what):
    end = time.monotonic() + 20
    while not what():
        if time.monotonic() > end:
            sys.exit(1)
        time.sleep(.05)


def ask_mutter(path, interface, method, arguments=None):
    return bus.call_sync(MUTTER, path, interface, method, arguments, None, 0, -1, None)


def on_call(_, __, ___, ____, method, _____, call):
    global asked
    if method != "Start":
        return call.return_value(GLib.Variant("(ua{sv})", (0, {})))
    asked += 1
    if asked == 2:
        return call.return_value(GLib.Variant("(ua{sv})", (1, {})))
    session, = ask_mutter("/org/gnome/Mutter/ScreenCast", MUTTER, "CreateSession", GLib.Variant("(a{sv})", ({},)))
    stream, = ask_mutter(session, f"{MUTTER}.Session", "RecordMonitor", GLib.Variant("(sa{sv})", ("Meta-0", {})))

    def on_node(*arguments):
        streams = GLib.Variant("a(ua{sv})", [(arguments[-1][0], {})])
        call.return_value(GLib.Variant("(ua{sv})", (0, {"streams": streams})))
    bus.signal_subscribe(MUTTER, None, "PipeWireStreamAdded", stream, None, 0, on_node)
    ask_mutter(session, f"{MUTTER}.Session", "Start")


def property_of(*arguments):
    return GLib.Variant("u", {"version": 4}.get(arguments[-1], 3))


subprocess.Popen(["pipewire"])
wait_for(lambda: os.path.exists(f"{folder}/pipewire-0"))
subprocess.Popen(["wireplumber"])
with open(f"{folder}/mutter.log", "w") as log:
    subprocess.Popen(["mutter", "--headless", "--wayland", "--virtual-monitor", "1280x720"], stdout=log, stderr=log)
bus.register_object("/org/freedesktop/portal/desktop", SCREEN_CAST, on_call, property_of, None)
Gio.bus_own_name_on_connection(bus, NAME, 0, None, None)
subprocess.Popen(["/usr/libexec/xdg-desktop-portal"])
display = ""


def finds_display():
    global display
    text = open(f"{folder}/mutter.log").read()
    display = text.partition("public X11 display ")[2].partition(",")[0].split("\n")[0]
    return display and "Meta-0" in text


wait_for(finds_display)
key = next(name for name in os.listdir(folder) if name.startswith(".mutter-Xwaylandauth"))
os.write(ready, f"{display} {folder}/{key} {os.environ['DBUS_SESSION_BUS_ADDRESS']}".encode())
os.close(ready)
GLib.MainLoop().run()
