import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { onTestFinished } from 'vitest';
import { playInterfaces } from '../../net/incoming/interfaces.test-support.ts';

const places = {
  lan: { remoteAddress: '::ffff:192.168.1.20', localAddress: '192.168.1.2' },
  tailnet: { remoteAddress: '100.64.0.20', localAddress: '100.64.0.2' },
};

/**
 * Ports through which a server of this process is reached as if from another machine. Each is a relay on
 * loopback; the server's sockets report that place's addresses for the connections the relay makes.
 */
export async function portsFromElsewhere(port: number): Promise<Record<keyof typeof places, number>> {
  const placeByClientPort = new Map<number | undefined, (typeof places)['lan']>();
  const disguise = (accepted: unknown) => {
    const { socket } = accepted as { socket: Socket };
    for (const side of ['remoteAddress', 'localAddress'] as const) {
      Object.defineProperty(socket, side, {
        get: () => placeByClientPort.get(socket.remotePort)?.[side] ?? '127.0.0.1',
      });
    }
  };
  playInterfaces({ lo: ['127.0.0.1'], eth0: [places.lan.localAddress], tailscale0: [places.tailnet.localAddress] });
  subscribe('net.server.socket', disguise);
  onTestFinished(() => void unsubscribe('net.server.socket', disguise));
  const relayFrom = async (place: keyof typeof places) => {
    const relay = createServer((client) => {
      const server = connect(port, '127.0.0.1', () => {
        const clientPort = server.localPort;
        placeByClientPort.set(clientPort, places[place]);
        server.once('close', () => placeByClientPort.delete(clientPort));
        client.pipe(server).pipe(client);
      });
      server.on('error', () => client.destroy());
      client.on('error', () => server.destroy());
    });
    await once(relay.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => void relay.close());
    return (relay.address() as AddressInfo).port;
  };
  return { lan: await relayFrom('lan'), tailnet: await relayFrom('tailnet') };
}
