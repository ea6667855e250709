import { randomBytes } from 'node:crypto';
import { attempt } from '../../../common/attempt.ts';
import { asObject, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import { verifySignature } from '../../storage/devices/keys.ts';
import { newEphemeral, sharedSecret } from './agreement.ts';
import {
  helloVersion,
  introduction,
  keyField,
  type LinkSigner,
  linkKeys,
  maxRows,
  proof,
  versionIn,
} from './handshake.ts';
import { LinkChannel } from './link-channel.ts';
import type { LinkWire } from './link-wire.ts';

export const handshakeMs = 10 * secondMs;
const removedFrame = 'removed';
const maxHandshakeBytes = 4096;
const maxHeld = 256;
const maxHeldBytes = 16 * 1024 * 1024;

/** Of a device that dialled. `admit` has the last word, and may write: by then the device has proved its key. */
export interface Admission {
  deviceId: string;
  admit?(): Promise<boolean>;
}

interface DialOptions {
  /** The id of the device that has this key, if it is the one that was meant. What the other side calls itself counts for nothing. */
  expect(publicKey: Uint8Array): string | undefined;
  /**
   * The other side says that this device was removed from the company. An older one says so before it has proved who it is.
   * Without this, it is not asked.
   */
  removed?(said: unknown, isProven: boolean): void;
  signal?: AbortSignal;
}

interface AcceptOptions {
  trust(publicKey: Uint8Array, id: string, rows: JsonObject[]): Admission | undefined | Promise<Admission | undefined>;
  /** For a device that was removed: gives what it hears of that, which nobody makes before it has proved its key. */
  farewell?(publicKey: Uint8Array): (() => JsonObject[]) | undefined;
  signal?: AbortSignal;
}

/** Closes the wire when it fails. */
export async function dialLink(
  wire: LinkWire,
  signer: LinkSigner,
  { expect, removed, signal = AbortSignal.timeout(handshakeMs) }: DialOptions,
): Promise<LinkChannel> {
  const frames = new HandshakeFrames(wire);
  const ephemeral = newEphemeral();
  const nonce = randomBytes(16);
  const rows = signer.rows?.slice(0, maxRows) ?? [];
  const hears = removed && { hears: removedFrame };
  const about = { ...introduction(signer, ephemeral), n: toBase64Url(nonce), ...hears };
  const hello = { t: 'hello', v: helloVersion, ...about };
  wire.send(JSON.stringify(rows.length > 0 ? { ...hello, rows } : hello));
  try {
    const { fields } = await frames.next(signal);
    if (fields.t === removedFrame) {
      removed?.(fields.removed, false);
      throw wasRemoved();
    }
    if (fields.t !== 'welcome' || typeof fields.id !== 'string') throw new Error('Handshake: bad welcome');
    const [publicKey, theirs, signature] = [keyField(fields, 'pub'), keyField(fields, 'eph'), keyField(fields, 'sig')];
    const own = { publicKey: signer.publicKey, ephemeral: ephemeral.publicKey };
    const secret = sharedSecret(ephemeral.privateKey, theirs);
    const keys = linkKeys(secret, own, nonce, { publicKey, ephemeral: theirs });
    if (!verifySignature(publicKey, proof('server', keys), signature))
      throw new Error("Handshake: the other device's signature is not valid");
    const id = expect(publicKey);
    if (!id) return refuse(wire, 'unexpected peer', 'This is not the paired device.');
    const peer = { id, publicKey, version: versionIn(fields) };
    const channel = new LinkChannel(wire, peer, { send: keys.toListener, receive: keys.toDialler });
    wire.send(JSON.stringify({ t: 'auth', sig: toBase64Url(signer.sign(proof('client', keys))) }));
    for (const { bytes, isText } of frames.rest()) channel.receive(bytes, isText);
    if (fields.isFarewell !== true) return channel;
    const { params } = asObject(await firstMessage(channel, signal));
    removed?.(asObject(params).removed, true);
    throw wasRemoved();
  } catch (error) {
    frames.rest();
    wire.close();
    throw error;
  }
}

/** The frames of a wire until its channel exists. What a stranger sends meanwhile is bounded. */
class HandshakeFrames {
  #frames: Frame[] = [];
  #ended = false;
  #isOver = false;
  #news = () => {};

  constructor(wire: LinkWire) {
    wire.onMessage((bytes, isText) => {
      if (this.#isOver) return;
      this.#frames.push({ bytes, isText });
      const size = this.#frames.reduce((sum, frame) => sum + frame.bytes.length, 0);
      if (this.#frames.length > maxHeld || size > maxHeldBytes) {
        // A stranger may go on sending long after it was told to stop.
        this.rest();
        this.#ended = true;
        wire.close();
      }
      this.#news();
    });
    wire.onClose(() => {
      this.#ended = true;
      this.#news();
    });
  }

  /** The other side has gone. */
  get ended(): boolean {
    return this.#ended;
  }

  /** The next frame, with its text. A repeat of `skip` is passed over. */
  async next(signal: AbortSignal, skip?: string): Promise<{ text: string; fields: JsonObject }> {
    while (this.#frames.length === 0) {
      if (signal.aborted) throw new Error('Handshake timed out');
      if (this.#ended) throw otherSideGone();
      await new Promise<void>((resolve) => {
        this.#news = resolve;
        signal.addEventListener('abort', () => resolve(), { once: true });
      });
    }
    const [frame] = this.#frames.splice(0, 1);
    if (!frame?.isText || frame.bytes.length > maxHandshakeBytes) throw new Error('Handshake: unexpected frame');
    const text = Buffer.from(frame.bytes).toString();
    if (text === skip) return this.next(signal, skip);
    const value = attempt(() => ({ json: JSON.parse(text) as unknown }));
    if (!value) throw new Error('Handshake: invalid JSON');
    return { text, fields: isPlainObject(value.json) ? value.json : {} };
  }

  /** Ends the watch, and gives what came after the last frame that was taken. */
  rest(): Frame[] {
    this.#isOver = true;
    return this.#frames.splice(0);
  }
}

function otherSideGone(): Error {
  return new Error('Handshake: the other side closed the connection');
}

interface Frame {
  bytes: Uint8Array;
  isText: boolean;
}

/** Leaves the wire to the caller when it fails, unless it refused the other side. */
export async function acceptLink(wire: LinkWire, signer: LinkSigner, options: AcceptOptions): Promise<LinkChannel> {
  const frames = new HandshakeFrames(wire);
  try {
    return await answerHello(wire, frames, signer, options);
  } finally {
    frames.rest();
  }
}

async function answerHello(
  wire: LinkWire,
  frames: HandshakeFrames,
  signer: LinkSigner,
  { trust, farewell, signal = AbortSignal.timeout(handshakeMs) }: AcceptOptions,
): Promise<LinkChannel> {
  const { text, fields } = await frames.next(signal);
  if (fields.t !== 'hello' || fields.v !== helloVersion || typeof fields.id !== 'string')
    throw new Error('Handshake: bad hello');
  const [publicKey, theirs, nonce] = [keyField(fields, 'pub'), keyField(fields, 'eph'), keyField(fields, 'n')];
  const ephemeral = newEphemeral();
  const own = { publicKey: signer.publicKey, ephemeral: ephemeral.publicKey };
  const secret = sharedSecret(ephemeral.privateKey, theirs);
  const keys = linkKeys(secret, { publicKey, ephemeral: theirs }, nonce, own);
  if (Buffer.from(publicKey).equals(signer.publicKey))
    return refuse(wire, 'self', 'A dial of this device reached this device itself', 4000);

  const rows = Array.isArray(fields.rows) ? fields.rows.slice(0, maxRows).filter(isPlainObject) : [];
  const removals = fields.hears === removedFrame ? farewell?.(publicKey) : undefined;
  const admission: Admission | undefined = removals ? { deviceId: fields.id } : await trust(publicKey, fields.id, rows);
  if (!admission) return refuse(wire, 'unknown device', 'Unknown device');

  const sig = toBase64Url(signer.sign(proof('server', keys)));
  const welcome = { t: 'welcome', ...introduction(signer, ephemeral), sig };
  wire.send(JSON.stringify(removals ? { ...welcome, isFarewell: true } : welcome));
  const { fields: auth } = await frames.next(signal, text);
  if (auth.t !== 'auth' || !hasProved(publicKey, proof('client', keys), auth))
    return refuse(wire, 'bad signature', "The other device's signature is not valid");
  if ((await admission.admit?.()) === false) return refuse(wire, 'unknown device', 'Unknown device');
  // A channel on a wire that closed meanwhile would never learn of it.
  if (frames.ended) throw otherSideGone();
  const peer = { id: admission.deviceId, publicKey, version: versionIn(fields) };
  const channel = new LinkChannel(wire, peer, { send: keys.toDialler, receive: keys.toListener });
  if (removals) {
    // An older version takes it for the first call on a link.
    channel.send({ id: 1, method: 'company.state', params: { removed: removals() } });
    return refuse(wire, 'removed', 'A device that was removed from the company');
  }
  for (const { bytes, isText } of frames.rest()) channel.receive(bytes, isText);
  return channel;
}

function firstMessage(channel: LinkChannel, signal: AbortSignal): Promise<unknown> {
  return new Promise((resolve, reject) => {
    channel.onMessage(resolve);
    channel.onClose(() => reject(otherSideGone()));
    signal.addEventListener('abort', () => reject(new Error('Handshake timed out')), { once: true });
  });
}

function wasRemoved(): Error {
  return new Error('This device was removed from the company');
}

function hasProved(publicKey: Uint8Array, signed: Uint8Array, auth: JsonObject): boolean {
  try {
    return verifySignature(publicKey, signed, keyField(auth, 'sig'));
  } catch {
    return false;
  }
}

function refuse(wire: LinkWire, reason: string, text: string, code = 4003): never {
  wire.close(code, reason);
  throw new Error(text);
}
