import { attempt } from '../../../common/attempt.ts';
import type { JsonObject } from '../../../common/json.ts';
import { fromBase64Url, sha256Hex } from '../../../machine/encodings.ts';
import type { RelaySummary } from '../company/company-island.ts';
import { readDeviceCert } from '../company/signed-formats.ts';
import { isPublicKey } from '../mesh/device-info.ts';
import { boxVouched } from './relay-box.ts';

const maxPresent = 1024;
const maxAddresses = 4;
const maxAddressChars = 120;

/** A device that may see this one at the meeting server. */
export interface Pin {
  fingerprint: string;
  publicKey: string;
}

interface PresentDevice {
  publicKey: string;
  box: string;
  addresses: string[];
  /** The key of the company that it shares with this device, where that is why it counts. */
  company?: string;
}

/** Which devices are at the meeting server now, among those that count: the pinned ones, and others of the company. */
export class PresentDevices {
  readonly #devices = new Map<string, PresentDevice>();
  #pins = new Map<string, string>();
  #company?: RelaySummary;

  get fingerprints(): string[] {
    return [...this.#devices.keys()];
  }

  get(fingerprint: string): PresentDevice | undefined {
    return this.#devices.get(fingerprint);
  }

  isPinned(fingerprint: string): boolean {
    return this.#pins.has(fingerprint);
  }

  /** Of a device that may open a tunnel to this one. */
  keyOf(fingerprint: string): string | undefined {
    return this.#pins.get(fingerprint) ?? this.#devices.get(fingerprint)?.publicKey;
  }

  /** Gives those that count no longer. */
  setPeers(pins: readonly Pin[], company: RelaySummary | undefined): string[] {
    this.#pins = new Map(pins.map(({ fingerprint, publicKey }) => [fingerprint, publicKey]));
    this.#company = company;
    const counts = (fingerprint: string, shared?: string) =>
      this.#pins.has(fingerprint) || (shared !== undefined && this.#mayBeMate(fingerprint, shared));
    return Array.from(this.#devices, ([fingerprint, device]) =>
      counts(fingerprint, device.company) ? [] : fingerprint,
    )
      .flat()
      .filter((fingerprint) => this.delete(fingerprint));
  }

  /** What the server says of a device that is there. Says whether it counts. */
  add({ fp, pub, box, boxSig, addrs, cert }: JsonObject): string | undefined {
    if (typeof fp !== 'string') return undefined;
    const pinned = this.#pins.get(fp);
    // Whoever holds the company's key can come as any number of devices.
    if (!pinned && this.#devices.size >= maxPresent && !this.#devices.has(fp)) return undefined;
    const company = pinned ? undefined : this.#sharedCompany(fp, pub, cert);
    const publicKey = pinned ?? (company && String(pub));
    if (!publicKey || !boxVouched(publicKey, box, boxSig)) return undefined;
    this.#devices.set(fp, { publicKey, box, addresses: origins(addrs), company });
    return fp;
  }

  delete(fingerprint: string): boolean {
    return this.#devices.delete(fingerprint);
  }

  #sharedCompany(fingerprint: string, pub: unknown, cert: unknown): string | undefined {
    if (!isPublicKey(pub) || sha256Hex(fromBase64Url(pub)) !== fingerprint) return undefined;
    const company = readDeviceCert(cert, pub)?.company;
    return company && this.#mayBeMate(fingerprint, company) ? company : undefined;
  }

  #mayBeMate(fingerprint: string, company: string): boolean {
    return company === this.#company?.cert?.company && !this.#company.removed.includes(fingerprint);
  }
}

function origins(addresses: unknown): string[] {
  const given: unknown[] = Array.isArray(addresses) ? addresses : [];
  return given.flatMap((text) => originOf(text) ?? []).slice(0, maxAddresses);
}

/** Nothing for an address that says more than where the other PC listens. */
function originOf(text: unknown): string | undefined {
  if (typeof text !== 'string' || text.length > maxAddressChars) return undefined;
  const url = attempt(() => new URL(text));
  const isOrigin = url && /^https?:$/.test(url.protocol) && url.href === `${url.origin}/`;
  return isOrigin ? url.origin : undefined;
}
