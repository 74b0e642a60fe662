"""A WebSocket server that does what a test says: service.py PORT ORDERS [CERTIFICATE KEY]

ORDERS is the number of an open socket: orders come in there and events go out, a JSON object a line.
"""
import asyncio, http, json, socket, ssl, sys
import websockets

answers, connections = {}, set()
refused = 0


def tell(**event):
    events.write(json.dumps(event).encode() + b"\n")


def name(message):
    return message.get("cmd") or message.get("functionObject", {}).get("functionName")


async def serve(connection):
    connections.add(connection)
    tell(event="open", path=connection.path)
    try:
        async for frame in connection:
            message = json.loads(frame)
            tell(event="message", message=message)
            same = {key: message[key] for key in ("requestID",) if key in message}
            for answer in answers.get(name(message), []):
                await connection.send(json.dumps(same | answer))
    except websockets.ConnectionClosed:
        pass
    connections.discard(connection)
    tell(event="closed", code=connection.close_code, reason=connection.close_reason)


async def dribble(connection, message):
    """For seven seconds this message is on its way, and nothing else: no pong, too."""
    text = json.dumps(message).encode()
    connection.transport.pause_reading()
    await asyncio.sleep(0.1)  # a ping that has been read is answered before, not in its midst
    connection.transport.write(bytes([0x81, len(text)]))
    for byte in text:
        await asyncio.sleep(7 / len(text))
        connection.transport.write(bytes([byte]))
    connection.transport.resume_reading()


async def obey(order):
    global refused
    refused = order.get("refuse", refused)
    if "on" in order:
        answers[order["on"]] = order["answers"]
    for connection in list(connections):
        if "send" in order:
            await connection.send(json.dumps(order["send"]))
        if "dribble" in order:
            asyncio.create_task(dribble(connection, order["dribble"]))
        if "close" in order:
            asyncio.create_task(connection.close(order["close"], order.get("reason", "")))
        if "cut" in order:
            connection.transport.abort()
        if "mute" in order:
            connection.transport.pause_reading()
            asyncio.get_running_loop().call_later(order["mute"],
                                                  connection.transport.resume_reading)
    tell(event="done")


async def refusal(path, headers):
    if not refused:
        return None
    tell(event="refused")
    return http.HTTPStatus(refused), [], b""


async def main(port, orders, *certificate):
    global events
    tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER) if certificate else None
    if tls:
        tls.load_cert_chain(*certificate)
    lines, events = await asyncio.open_connection(sock=socket.socket(fileno=int(orders)),
                                                  limit=1 << 26)
    async with websockets.serve(serve, "127.0.0.1", int(port), ssl=tls, process_request=refusal,
                                compression=None, ping_interval=None, max_size=None):
        tell(event="ready")
        async for line in lines:
            await obey(json.loads(line))


asyncio.run(main(*sys.argv[1:]))
