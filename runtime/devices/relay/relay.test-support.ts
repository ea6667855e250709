import {
  createCipheriv,
  createDecipheriv,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  type KeyObject,
  sign,
} from 'node:crypto';
import { expect, onTestFinished, vi } from 'vitest';
import { PlayedMeetingServer } from '../../../fakes/meeting-server/played-meeting-server.ts';
import { sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { testDevice } from '../link/link.test-support.ts';
import { RelayClient } from './relay-client.ts';
import type { RelayTunnel } from './relay-tunnel.ts';

type Parts = ConstructorParameters<typeof RelayClient>[0];

export async function meetingServer(
  options?: Parameters<typeof PlayedMeetingServer.start>[0],
): Promise<PlayedMeetingServer> {
  const server = await PlayedMeetingServer.start(options);
  onTestFinished(() => server.close());
  return server;
}

/** A device with a client that is not connected yet. */
export function relayDevice(parts: Partial<Parts> = {}) {
  const signer = testDevice('dev_a');
  const [clock, log] = [new ManualClock(), memoryLog()];
  const tunnels: RelayTunnel[] = [];
  const pair = vi.fn(async (_from: string, request: unknown): Promise<unknown> => ({ echo: request }));
  const events = {
    changed() {},
    presence: vi.fn(),
    incoming: (tunnel: RelayTunnel) => void tunnels.push(tunnel),
    pair,
  };
  const client = new RelayClient({ identity: signer, clock, log, events, ...parts });
  onTestFinished(() => client.stop());
  const [publicKey, fingerprint] = [toBase64Url(signer.publicKey), sha256Hex(signer.publicKey)];
  return { signer, client, clock, log, events, tunnels, publicKey, fingerprint };
}

export type RelayDevice = ReturnType<typeof relayDevice>;

/** Two devices that know each other, and a server where they have met. */
export async function met(): Promise<{ server: PlayedMeetingServer; a: RelayDevice; b: RelayDevice }> {
  const [server, a, b] = [await meetingServer(), relayDevice(), relayDevice()];
  for (const [one, other] of [
    [a, b],
    [b, a],
  ] as const) {
    one.client.setPeers([other], true);
    one.client.configure(server.url);
  }
  await expect.poll(() => a.client.isOnline(b.fingerprint) && b.client.isOnline(a.fingerprint)).toBe(true);
  return { server, a, b };
}

const b64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64url');
const rawText = (key: KeyObject) => b64(key.export({ type: 'spki', format: 'der' }).subarray(-32));

/** A device that seals and signs with none of the client's code, and says through the server whatever a test has it say. */
export class ScriptedPeer {
  readonly #keys = generateKeyPairSync('ed25519');
  readonly publicKey = rawText(this.#keys.publicKey);
  readonly fingerprint = sha256Hex(Buffer.from(this.publicKey, 'base64url'));

  sign(text: string): string {
    return b64(sign(null, Buffer.from(text), this.#keys.privateKey));
  }

  /** This key stands for a company, and vouches for a device of it. */
  certify(key: string) {
    const cert = { company: this.publicKey, device: 2, user: 1, key };
    return { ...cert, sig: this.sign(`ot-cert-v1|${cert.company}|2|1|${key}`) };
  }

  presence(changes: object = {}) {
    const box = rawText(generateKeyPairSync('x25519').publicKey);
    const [fp, pub, boxSig] = [this.fingerprint, this.publicKey, this.sign(`ot-relay-v1|box|${box}`)];
    return { t: 'presence', online: true, fp, pub, box, boxSig, ...changes };
  }

  incoming(tid: number, { e }: SealedTo, box: string) {
    return { t: 'incoming', tid, from: this.fingerprint, e, es: this.sign(`ot-relay-v1|tunnel|${e}|${box}`) };
  }
}

/** What only the owner of the box can open. */
export class SealedTo {
  readonly e: string;
  readonly #keys: Buffer;

  constructor(box: string, label: 'ot-relay-pair-v1' | 'ot-relay-tunnel-v1') {
    const own = generateKeyPairSync('x25519');
    this.e = rawText(own.publicKey);
    const publicKey = createPublicKey({ key: { kty: 'OKP', crv: 'X25519', x: box }, format: 'jwk' });
    const secret = diffieHellman({ privateKey: own.privateKey, publicKey });
    const salt = Buffer.concat([Buffer.from(this.e, 'base64url'), Buffer.from(box, 'base64url')]);
    this.#keys = Buffer.from(hkdfSync('sha256', secret, salt, label, 64));
  }

  seal(text: string | Uint8Array, counter = 0): Buffer {
    const cipher = createCipheriv('aes-256-gcm', this.#keys.subarray(0, 32), iv(counter));
    return Buffer.concat([cipher.update(text), cipher.final(), cipher.getAuthTag()]);
  }

  open(sealed: Uint8Array, counter = 0): string {
    const cipher = createDecipheriv('aes-256-gcm', this.#keys.subarray(32), iv(counter));
    cipher.setAuthTag(sealed.subarray(-16));
    return Buffer.concat([cipher.update(sealed.subarray(0, -16)), cipher.final()]).toString();
  }
}

function iv(counter: number): Buffer {
  return Buffer.from(counter.toString(16).padStart(24, '0'), 'hex');
}
