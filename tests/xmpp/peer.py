#!/usr/bin/python3
"""bob@example.test/peer: a client of another make, which tells what it got and does what it is told.

    peer.py PORT [ibb|s5b]

Chat: a message "do reaction" gets one; whatever else comes is answered with its description.
Files: whatever is offered is taken that way, and comes back the same way.
"""
import asyncio
import ssl
import sys
from xml.sax.saxutils import quoteattr

import slixmpp
from slixmpp.xmlstream.handler import Callback, CoroutineCallback
from slixmpp.xmlstream.matcher import MatchXPath, StanzaPath

RETRACT = "urn:xmpp:message-retract:1"
METHODS = {"ibb": "http://jabber.org/protocol/ibb", "s5b": "http://jabber.org/protocol/bytestreams"}


class Peer(slixmpp.ClientXMPP):
    def __init__(self, way):
        super().__init__("bob@example.test/peer", "secret")
        self.way = way
        for number in (30, 47, 65, 71, 85, 95, 96, 184, 308, 333, 444):
            self.register_plugin("xep_%04d" % number)
        for name, method in METHODS.items():
            if name != way:
                self["xep_0095"].unregister_method(method)
        # Its version 1.8 registers this one in a way that never runs it.
        self.remove_handler("SI Request")
        self.register_handler(CoroutineCallback(
            "SI Request", StanzaPath("iq@type=set/si"), self["xep_0095"]._handle_request))
        self.ssl_context.check_hostname = False
        self.ssl_context.verify_mode = ssl.CERT_NONE
        self.register_handler(Callback(
            "retraction", MatchXPath("{jabber:client}message/{%s}retract" % RETRACT),
            lambda m: self.answer(m, "retracted " + m.xml.find("{%s}retract" % RETRACT).get("id"))))
        self.add_event_handler("session_start", self.start)
        self.add_event_handler("message", self.on_message)
        self.add_event_handler("message_error", lambda m: self.answer(m, "refused"))
        self.add_event_handler("message_correction", lambda m: self.answer(
            m, "corrected %s: %s" % (m["replace"]["id"], m["body"])))
        self.add_event_handler("reactions", lambda m: self.answer(
            m, "reacted to %s: %s" % (m["reactions"]["id"], ",".join(m["reactions"]["values"]))))
        self.add_event_handler("si_request", self.on_offer)

    async def start(self, _):
        self.send_presence()
        await self.get_roster()

    # ---- Chat

    def answer(self, message, body):
        self.send_message(mto=message["from"], mbody=body, mtype="chat")

    def on_message(self, message):
        body, sender = message["body"], message["from"]
        if message["type"] == "error" or not body or message["replace"]["id"]:
            return
        if not body.startswith("do "):
            self.answer(message, "got %s, %s" % (body, message["html"]["body"]))
        elif body == "do reaction":
            self["xep_0444"].send_reactions(sender, message["id"], ["\N{THUMBS UP SIGN}"])
        elif body == "do reading":
            self["xep_0333"].send_marker(sender, message["id"], "displayed")
        elif body == "do typing":
            state = self.make_message(mto=sender, mtype="chat")
            state["chat_state"] = "composing"
            state.send()
        elif body == "do correction":
            for text, replaced in (("Helo", None), ("Hello", "first")):
                said = self.make_message(mto=sender, mbody=text, mtype="chat")
                said["id"] = "second" if replaced else "first"
                if replaced:
                    said["replace"]["id"] = replaced
                else:
                    said["html"]["body"] = "<p>He<b>lo</b></p>"
                said.send()
        elif body == "do retraction":
            self.send_raw("<message to=%s type='chat' id='third'><retract xmlns='%s' id='second'/>"
                          "</message>" % (quoteattr(str(sender)), RETRACT))

    # ---- Files

    async def on_offer(self, iq):
        sid, sender = iq["si"]["id"], iq["from"]
        offered = iq["si"]["file"]
        name, size = offered["name"], int(offered["size"])
        taken = asyncio.get_running_loop().create_future()
        data = bytearray()

        def take(more):
            data.extend(more)
            if len(data) >= size and not taken.done():
                taken.set_result(None)

        def take_block(stream):
            take(stream.read())

        self.add_event_handler("socks5_data", take)
        self.add_event_handler("ibb_stream_data", take_block)
        await self["xep_0095"].accept(sender, sid, ifrom=iq["to"])
        await taken
        self.del_event_handler("socks5_data", take)
        self.del_event_handler("ibb_stream_data", take_block)
        await self.send_back(sender, name, bytes(data))

    async def send_back(self, to, name, data):
        await self["xep_0096"].request_file_transfer(to, sid="back", name="back of " + name,
                                                     size=len(data), timeout=60,
                                                     methods=[{"value": METHODS[self.way]}])
        if self.way == "ibb":
            stream = await self["xep_0047"].open_stream(to, sid="back")
            await stream.sendall(data)
            stream.close()
        else:
            socket = await self["xep_0065"].handshake(to, sid="back")
            await socket.write(data)


peer = Peer(sys.argv[2] if len(sys.argv) > 2 else "ibb")
peer.connect(("127.0.0.1", int(sys.argv[1])))
peer.process()
