"""A browser-like peer for AiortcPeer.h: aiortc_peer.py FOLDER [video] ROLE...

Once for each ROLE, "offer" or "answer": writes its description to FOLDER/theirs0 and reads ours from
FOLDER/ours0, then theirs1 and so on. Sends silence, or a picture of one colour, and writes to FOLDER/log how the connection gets
on and that it has heard 20 frames.
"""

import asyncio
import os
import sys

from aiortc import RTCPeerConnection, RTCSessionDescription
from aiortc.mediastreams import AudioStreamTrack, VideoStreamTrack

folder, *roles = sys.argv[1:]
track = AudioStreamTrack()
if roles[0] == "video":
    roles.pop(0)
    track = VideoStreamTrack()


def log(line):
    with open(folder + "/log", "a") as file:
        file.write(line + "\n")


async def read_ours(turn):
    name = f"{folder}/ours{turn}"
    while not os.path.exists(name):
        await asyncio.sleep(0.005)
    with open(name) as file:
        return file.read()


def write_theirs(turn, sdp):
    with open(folder + "/theirs.new", "w") as file:
        file.write(sdp)
    os.rename(folder + "/theirs.new", f"{folder}/theirs{turn}")


async def listen(track):
    for _ in range(20):
        await track.recv()
    log("heard")


async def main():
    peer = RTCPeerConnection()
    peer.on("connectionstatechange", lambda: log(peer.connectionState))
    peer.on("track", lambda track: asyncio.ensure_future(listen(track)))
    peer.addTrack(track)
    for turn, role in enumerate(roles):
        if role == "offer":
            await peer.setLocalDescription(await peer.createOffer())
            write_theirs(turn, peer.localDescription.sdp)
            ours = RTCSessionDescription(await read_ours(turn), "answer")
            await peer.setRemoteDescription(ours)
        else:
            ours = RTCSessionDescription(await read_ours(turn), "offer")
            await peer.setRemoteDescription(ours)
            await peer.setLocalDescription(await peer.createAnswer())
            write_theirs(turn, peer.localDescription.sdp)
        log(f"turn {turn}")
    await asyncio.sleep(60)


asyncio.run(main())
