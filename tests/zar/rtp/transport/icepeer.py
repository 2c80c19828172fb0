"""icepeer.py controlling|controlled COMPONENTS   an aioice agent on 127.0.0.1 that sends every packet back.

Both ends say "ufrag password", then "component foundation priority host port" for each candidate, then an empty line."""

import asyncio
import sys

import aioice

aioice.ice.get_host_addresses = lambda use_ipv4, use_ipv6: ["127.0.0.1"]


async def main(role, components):
    agent = aioice.Connection(ice_controlling=role == "controlling", components=int(components))
    await agent.gather_candidates()
    print(agent.local_username, agent.local_password)
    for ours in agent.local_candidates:
        print(ours.component, ours.foundation, ours.priority, ours.host, ours.port)
    print(flush=True)

    agent.remote_username, agent.remote_password = input().split()
    for line in iter(input, ""):
        component, foundation, priority, host, port = line.split()
        await agent.add_remote_candidate(
            aioice.Candidate(foundation, int(component), "udp", int(priority), host, int(port), "host"))
    await agent.add_remote_candidate(None)
    await agent.connect()
    print("connected", flush=True)
    while True:
        await agent.sendto(*await agent.recvfrom())


asyncio.run(main(*sys.argv[1:]))
