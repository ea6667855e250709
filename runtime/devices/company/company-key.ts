import { createPublicKey, type KeyObject } from 'node:crypto';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { asNumber, isPlainObject } from '../../../common/json.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { fromBase64Url, sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import { exportPrivateKey, importPrivateKey, newKeyPair, rawPublicKey, signData } from '../../storage/devices/keys.ts';
import { companyIdOf } from './company-id-code.ts';

/** Carries the private key: only a sealed link or a sealed pairing answer may hold it. */
export interface KeyGrant {
  pub: string;
  pkcs8: string;
  /** A key that replaces another has the next. */
  gen: number;
  madeAt: number;
}

interface StoredKey extends Omit<KeyGrant, 'pkcs8'> {
  /** The private key, sealed by the host. */
  cipher: string;
}

interface HeldKey extends KeyGrant {
  privateKey: KeyObject;
}

const place = ['company', 'key'] as const;
const maxKeyChars = 400;
/** While a PC was away. After the last number of all, the owner could never replace the key of a thief. */
const mostRenewed = 1000;
/** A keychain may wait for the person to unlock it. */
const deadlines = [minuteMs, 3 * minuteMs];

/**
 * The key that names the company. Each of its devices holds it, members' PCs too, the private half sealed. One that was removed
 * keeps it until there is a new one, so whoever has nothing else to show proves nothing by it.
 */
export class CompanyKey {
  #held?: HeldKey;
  #opening?: Promise<boolean>;
  /** Sealing takes a moment: of two keys that come at once, the second is held against the first. */
  readonly #changes = new SerialQueue();
  readonly #listeners = new Set<() => void>();

  constructor(private readonly services: Pick<Services, 'kv' | 'host' | 'clock' | 'log'>) {}

  get pub(): string | undefined {
    return this.#held?.pub;
  }

  get companyId(): string | undefined {
    return this.#held && companyIdOf(this.#held.pub);
  }

  /** The key that rests here, whether or not it opens. */
  get storedPub(): string | undefined {
    return this.#stored()?.pub;
  }

  get storedCompanyId(): string | undefined {
    return this.storedPub && companyIdOf(this.storedPub);
  }

  hasStoredRow(): boolean {
    return this.services.kv.has(...place);
  }

  grant(): KeyGrant | undefined {
    if (!this.#held) return undefined;
    const { pub, pkcs8, gen, madeAt } = this.#held;
    return { pub, pkcs8, gen, madeAt };
  }

  sign(text: string): string {
    if (!this.#held) throw new Error('This device holds no company key yet.');
    return toBase64Url(signData(this.#held.privateKey, Buffer.from(text)));
  }

  /** Whether the key is open, once the host has had its time. */
  ready(): Promise<boolean> {
    if (this.#held) return Promise.resolve(true);
    this.#opening ??= this.#open().finally(() => {
      this.#opening = undefined;
    });
    return this.#opening;
  }

  make(): Promise<KeyGrant> {
    return this.#changes.run(async () => {
      const current = this.#held ?? this.#stored();
      const grant = newGrant(current ? current.gen + 1 : 0, this.services.clock.now());
      await this.#keep(grant);
      return grant;
    });
  }

  /** The company's first key, unless one came to rest here meanwhile. */
  async makeInitial(): Promise<boolean> {
    if (this.#held || this.hasStoredRow()) return false;
    return this.#keep(newGrant(0, this.services.clock.now()), true);
  }

  /** Takes the key of another device if it counts for more than ours, or if it must be. Says whether anything changed. */
  take(value: unknown, force = false): Promise<boolean> {
    return this.#changes.run(() => this.#take(value, force));
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  async #take(value: unknown, force: boolean): Promise<boolean> {
    const grant = readGrant(value);
    const stored = this.#stored();
    const current = this.#held ?? stored;
    if (!grant || this.#held?.pub === grant.pub) return false;
    if (!this.#held && stored?.pub === grant.pub) {
      this.#hold({ ...grant, gen: stored.gen, madeAt: stored.madeAt }, 'company key loaded');
      return true;
    }
    if (current && !force && !(keyWins(grant, current) && grant.gen <= current.gen + mostRenewed)) return false;
    return this.#keep(grant);
  }

  async #open(): Promise<boolean> {
    const { host, log } = this.services;
    for (const [index, deadlineMs] of deadlines.entries()) {
      const stored = this.#stored();
      if (!stored || this.#held) break;
      const companyId = companyIdOf(stored.pub);
      try {
        const pkcs8 = await host.decrypt(Buffer.from(stored.cipher, 'base64'), deadlineMs);
        if (readGrant({ ...stored, pkcs8 }) === undefined)
          throw new Error('the stored company key does not match its public key');
        if (!this.#held && this.#stored()?.pub === stored.pub) this.#hold({ ...stored, pkcs8 }, 'company key loaded');
      } catch (error) {
        if (error instanceof OstrelError && error.code === 'timeout') {
          const nextMs = deadlines[index + 1];
          const next = nextMs ? 'asking the keychain again with a longer deadline' : 'loaded again when it is needed';
          log.warn(`company key load timed out – ${next}`, dropUndefined({ companyId, deadlineMs, nextMs }));
          continue;
        }
        const text = 'company key not readable here – the next linked device hands it over again';
        log.warn(text, { companyId, error: errorText(error) });
        break;
      }
    }
    return this.#held !== undefined;
  }

  #stored(): StoredKey | undefined {
    const row = this.services.kv.get(...place);
    if (!isPlainObject(row) || typeof row.pub !== 'string' || typeof row.cipher !== 'string') return undefined;
    return { pub: row.pub, cipher: row.cipher, gen: asNumber(row.gen) ?? 0, madeAt: asNumber(row.madeAt) ?? 0 };
  }

  async #keep(grant: KeyGrant, onlyFirst = false): Promise<boolean> {
    const { kv, host, clock } = this.services;
    const cipher = Buffer.from(await host.encrypt(grant.pkcs8)).toString('base64');
    const row: StoredKey = { pub: grant.pub, cipher, gen: grant.gen, madeAt: grant.madeAt };
    if (!onlyFirst) kv.set(...place, row, clock.now());
    else if (!kv.insert(...place, row, clock.now())) return false;
    this.#hold(grant, 'company key kept');
    return true;
  }

  #hold({ pub, pkcs8, gen, madeAt }: KeyGrant, text: string): void {
    this.#held = { pub, pkcs8, gen, madeAt, privateKey: importPrivateKey(pkcs8) };
    this.services.log.info(text, { companyId: companyIdOf(pub), gen });
    for (const listener of [...this.#listeners]) attempt(listener);
  }
}

/** On both sides of a link the same key counts for more. */
function keyWins(a: Pick<KeyGrant, 'pub' | 'gen'>, b: Pick<KeyGrant, 'pub' | 'gen'>): boolean {
  const print = ({ pub }: Pick<KeyGrant, 'pub'>) => sha256Hex(fromBase64Url(pub));
  return a.gen === b.gen ? print(a) < print(b) : a.gen > b.gen;
}

function newGrant(gen: number, madeAt: number): KeyGrant {
  const { publicKey, privateKey } = newKeyPair();
  return { pub: toBase64Url(rawPublicKey(publicKey)), pkcs8: exportPrivateKey(privateKey), gen, madeAt };
}

/** Nothing unless the private key is that of the public one. */
export function readGrant(value: unknown): KeyGrant | undefined {
  if (!isPlainObject(value)) return undefined;
  const { pub, pkcs8, gen, madeAt } = value;
  if (typeof pkcs8 !== 'string' || pkcs8.length > maxKeyChars || typeof pub !== 'string') return undefined;
  const key = attempt(() => importPrivateKey(pkcs8));
  const isPair = key?.asymmetricKeyType === 'ed25519' && toBase64Url(rawPublicKey(createPublicKey(key))) === pub;
  if (!isPair) return undefined;
  const whole = (number: unknown) => (Number.isSafeInteger(number) && Number(number) >= 0 ? Number(number) : undefined);
  return { pub, pkcs8, gen: whole(gen) ?? 0, madeAt: whole(madeAt) ?? Date.now() };
}
