// With which two PCs arrange a direct path, each a text on a tunnel between them.
import { isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Tunnel } from '../relay/relay-ways.ts';

export type Refusal = 'version' | 'off' | 'full' | 'later' | 'failed';

export const signalVersion = 1;

const word = 'rtc-pc';
const maxSignalBytes = 12 * 1024 + 512;
const readMs = 2 * secondMs;

export function sendSignal(
  tunnel: Tunnel,
  fields: { op: 'offer' | 'answer'; sdp: string } | { op: 'no'; why: Refusal },
) {
  tunnel.send(JSON.stringify({ t: word, v: signalVersion, ...fields }));
}

/** The tunnel stays until the other side has surely read it. */
export function sendRefusal(tunnel: Tunnel, why: Refusal): void {
  sendSignal(tunnel, { op: 'no', why });
  setTimeout(() => tunnel.close(), readMs).unref();
}

export function readSignal(frame: Uint8Array, isText: boolean): JsonObject | undefined {
  if (!isText || frame.length > maxSignalBytes) return undefined;
  const fields = tryParseJson(Buffer.from(frame).toString());
  return isPlainObject(fields) && fields.t === word ? fields : undefined;
}

/** Whether a tunnel's first message asks for a direct path. */
export function isOffer(frame: Uint8Array, isText: boolean): boolean {
  return readSignal(frame, isText)?.op === 'offer';
}
