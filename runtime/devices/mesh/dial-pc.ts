import { errorText, OstrelError } from '../../../common/errors.ts';
import type { Device } from '../../../common/records/device.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { agoText } from '../../../common/time/time-texts.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Log } from '../../../machine/log/log.ts';
import type { KeepAlive } from '../keep-alive.ts';
import type { LinkSigner } from '../link/handshake.ts';
import type { LinkChannel } from '../link/link-channel.ts';
import type { LinkWire } from '../link/link-wire.ts';
import { dialLink } from '../link/open-link.ts';
import { peerAddresses } from './device-info.ts';
import { dialPeer } from './dial-peer.ts';
import type { MeetingWays } from './mesh-hooks.ts';
import { openedWires, type Way } from './opened-wires.ts';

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

function seenText({ lastSeenAt }: Device, now: number): string {
  if (lastSeenAt === undefined) return 'not seen yet';
  const ms = now - lastSeenAt;
  if (ms < minuteMs) return 'last seen just now';
  return `last seen ${ms < hourMs ? `${Math.floor(ms / minuteMs)} min ago` : agoText(lastSeenAt, now)}`;
}
