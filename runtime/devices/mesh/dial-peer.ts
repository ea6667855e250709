import { WebSocket } from 'ws';
import { OstrelError } from '../../../common/errors.ts';
import type { KeepAlive } from '../keep-alive.ts';
import { type LinkWire, maxFrameBytes, socketWire } from '../link/link-wire.ts';
import { handshakeMs } from '../link/open-link.ts';

/** Where a PC hears links, at one of its addresses. It turns away a dial that means another PC. */
function peerSocketUrl(address: string, fingerprint?: string): string {
  const url = new URL('/peer', address);
  url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:';
  if (fingerprint) url.searchParams.set('to', fingerprint);
  return url.href;
}

export function dialPeer(address: string, fingerprint: string, keepAlive: KeepAlive): Promise<LinkWire> {
  const socket = new WebSocket(peerSocketUrl(address, fingerprint), {
    handshakeTimeout: handshakeMs,
    maxPayload: maxFrameBytes,
    perMessageDeflate: false,
    followRedirects: false,
    // Each frame is opened in a round of its own, so that a flood lets others have their turn.
    allowSynchronousEvents: false,
    // A mask keeps web pages from writing plain text for proxies. What goes over a link is sealed.
    generateMask: (mask) => void mask.fill(0),
  });
  return new Promise((resolve, reject) => {
    let localAddress: string | undefined;
    socket.once('upgrade', ({ socket: carrier }) => {
      localAddress = carrier.localAddress;
    });
    socket.once('open', () => {
      keepAlive.add(socket, localAddress);
      resolve(socketWire(socket, localAddress));
    });
    socket.once('error', reject);
    socket.once('close', () => reject(new OstrelError('unavailable', 'peer closed during connect')));
  });
}
