import { WebSocket } from 'ws';
import { errorText, OstrelError } from '../../../common/errors.ts';
import type { Device } from '../../../common/records/device.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { agoText } from '../../../common/time/time-texts.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Log } from '../../../machine/log/log.ts';
import type { KeepAlive } from '../keep-alive.ts';
import type { LinkSigner } from '../link/handshake.ts';
import type { LinkChannel } from '../link/link-channel.ts';
import { type LinkWire, maxFrameBytes, socketWire } from '../link/link-wire.ts';
import { dialLink, handshakeMs } from '../link/open-link.ts';
import { peerAddresses } from './device-info.ts';
import type { MeetingWays } from './mesh-hooks.ts';

const addressStaggerMs = 250;
/** An address that leads nowhere stays silent for long, so the ways around it begin meanwhile. */
const meetingAfterMs = 1500;
/** A direct path takes a few seconds where a STUN server is silent. It spares the meeting server all that follows. */
const tunnelAfterMs = 6000;
/** The other PC does not know this one. */
export const refusedCode = 4003;

interface DialOptions {
  device: Device;
  signer: LinkSigner;
  ownAddresses: readonly string[];
  /** Where somebody on this network has answered as that PC. */
  near?: readonly string[];
  meeting?: MeetingWays;
  keepAlive: KeepAlive;
  log: Log;
  now: number;
  /** A link came up by another way meanwhile. */
  isLinked(): boolean;
  /** That PC says that this one was removed, with or without having proved that it is that PC. */
  removed?(said: unknown, isProven: boolean): void;
}

/** Nothing when the PC is linked by the time it answers. */
export async function dialPc(options: DialOptions): Promise<LinkChannel | undefined> {
  const { device, signer, log, now, isLinked } = options;
  let failure: unknown;
  let refused = false;
  const onFailure = (error: unknown) => {
    failure = error;
  };
  for await (const wire of openedWires(waysTo(options), onFailure)) {
    if (isLinked()) {
      wire.close();
      return undefined;
    }
    let answered = false;
    wire.onMessage(() => {
      answered = true;
    });
    wire.onClose((code) => {
      refused ||= code === refusedCode && !answered;
    });
    try {
      const expect = (key: Uint8Array) => (sha256Hex(key) === device.fingerprint ? device.id : undefined);
      const removed = (said: unknown, isProven: boolean) => {
        refused = true;
        options.removed?.(said, isProven);
      };
      const channel = await dialLink(wire, signer, { expect, removed: options.removed && removed });
      wire.trusted?.();
      return channel;
    } catch (error) {
      onFailure(error);
    }
  }
  log[refused ? 'info' : 'debug']('device dial failed', { deviceId: device.id, refused, error: errorText(failure) });
  throw unreachable(device, now, refused);
}

/**
 * The wires of several ways, in the order in which they open. Each way begins a moment after the one before, or at once
 * when that one fails: a dead address costs no more than that moment. Whoever stops asking has the rest closed.
 */
async function* openedWires(ways: readonly Way[], onFailure: (error: unknown) => void): AsyncGenerator<LinkWire> {
  const opened: LinkWire[] = [];
  const waiting = [...ways];
  let latest: Way | undefined;
  let trying = 0;
  let isOver = false;
  let timer: NodeJS.Timeout | undefined;
  let news = () => {};

  const tryNext = () => {
    clearTimeout(timer);
    const way = waiting.shift();
    if (!way || isOver) return;
    trying++;
    latest = way;
    way
      .open()
      .then((wire) => (isOver ? wire.close() : opened.push(wire)), onFailure)
      .finally(() => {
        trying--;
        if (opened.length === 0 && (trying === 0 || way === latest)) tryNext();
        news();
      });
    if (waiting[0]) timer = setTimeout(tryNext, waiting[0].afterMs).unref();
  };

  try {
    tryNext();
    while (opened.length > 0 || trying > 0 || waiting.length > 0) {
      const wire = opened.shift();
      if (wire) yield wire;
      else
        await new Promise<void>((resolve) => {
          news = resolve;
          if (trying === 0) tryNext();
        });
    }
  } finally {
    isOver = true;
    clearTimeout(timer);
    for (const wire of opened) wire.close();
  }
}

export function unreachable(device: Device, now: number, refused = false): OstrelError {
  const details = { deviceId: device.id, reachable: false, refused: refused || undefined };
  return new OstrelError('unavailable', `${device.name} is not reachable (${seenText(device, now)}).`, { details });
}

function waysTo({ device, ownAddresses, near, meeting, keepAlive }: DialOptions): Way[] {
  const own = new Set(ownAddresses.map((address) => new URL(address).origin));
  const known = [device.addresses, near, meeting?.addresses(device)].flatMap(peerAddresses);
  const addresses = [...new Set(known)].filter((address) => !own.has(new URL(address).origin));
  const orFail = (open: () => Promise<LinkWire> | undefined, why: string) => async () => {
    const wire = await open();
    if (!wire) throw new Error(why);
    return wire;
  };
  return [
    ...addresses.map((address) => ({
      afterMs: addressStaggerMs,
      open: () => dialPeer(address, device.fingerprint, keepAlive),
    })),
    { afterMs: meetingAfterMs, open: orFail(() => meeting?.direct(device), 'no direct path') },
    { afterMs: tunnelAfterMs, open: orFail(() => meeting?.tunnel(device), 'not at the meeting server') },
  ];
}

function dialPeer(address: string, fingerprint: string, keepAlive: KeepAlive): Promise<LinkWire> {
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

interface Way {
  /** How long the ways before it stay alone. */
  afterMs: number;
  open(): Promise<LinkWire>;
}

/** Where a PC hears links, at one of its addresses. It turns away a dial that means another PC. */
function peerSocketUrl(address: string, fingerprint?: string): string {
  const url = new URL('/peer', address);
  url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:';
  if (fingerprint) url.searchParams.set('to', fingerprint);
  return url.href;
}

function seenText({ lastSeenAt }: Device, now: number): string {
  if (lastSeenAt === undefined) return 'not seen yet';
  const ms = now - lastSeenAt;
  if (ms < minuteMs) return 'last seen just now';
  return `last seen ${ms < hourMs ? `${Math.floor(ms / minuteMs)} min ago` : agoText(lastSeenAt, now)}`;
}
