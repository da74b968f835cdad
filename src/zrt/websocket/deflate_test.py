"""Both roles against the websockets library, with permessage-deflate at every window size. Its zlib
can read a window of 8 bits but not write one, so that size is tried only for what we send."""
import asyncio
import random
import socket
import sys

from websockets.extensions.permessage_deflate import (
    ClientPerMessageDeflateFactory,
    ServerPerMessageDeflateFactory,
)
from websockets.legacy.client import connect  # The interface that versions 10 to 15 have.
from websockets.legacy.server import serve

PROBE = f"{sys.argv[1]}/websocket_probe"


async def converse(ws, probe, ours, theirs):
    (deflate,) = ws.extensions
    assert (deflate.remote_max_window_bits, deflate.local_max_window_bits) == (ours, theirs)
    # Repeats just within and just beyond each window, also from one message to the next.
    blocks = [random.randbytes((1 << bits) + more) for bits in (ours, theirs) for more in (-270, 1)
              if (1 << bits) + more > 0]
    for message in ["", "", "h\u00e9" * 999, *blocks, blocks[-1], *(4 * each for each in blocks)]:
        await ws.send([message[:1], message[1:]])
        assert await ws.recv() == message
    await ws.close()
    assert ws.close_code == 1000 and await probe.wait() == 0


async def start_probe(listener, *arguments):
    return await asyncio.create_subprocess_exec(PROBE, str(listener.getsockname()[1]), *arguments)


async def our_server(listener, ours, theirs, forget):
    probe = await start_probe(listener)
    offer = ClientPerMessageDeflateFactory(forget, forget, ours, theirs)
    ws = await connect("ws://peer/", sock=listener.accept()[0], extensions=[offer])
    await converse(ws, probe, ours, theirs)


async def our_client(listener, ours, theirs, forget):
    offer = f"permessage-deflate; client_max_window_bits={ours}; server_max_window_bits={theirs}"
    offer += "; client_no_context_takeover; server_no_context_takeover" * forget
    arrived = asyncio.Queue()

    async def keep(ws):
        await arrived.put(ws)
        await ws.wait_closed()

    unlimited = ServerPerMessageDeflateFactory()
    async with serve(keep, sock=listener, extensions=[unlimited]):
        probe = await start_probe(listener, offer)
        await converse(await arrived.get(), probe, ours, theirs)


for role in our_server, our_client:
    for ours in range(8, 16):
        for forget in False, True:
            with socket.create_server(("127.0.0.1", 0)) as listener:
                theirs = max(ours, 9) if forget else min(24 - ours, 15)
                asyncio.run(asyncio.wait_for(role(listener, ours, theirs, forget), 60))
