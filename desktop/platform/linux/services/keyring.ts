import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { Variant } from '@jellybrick/dbus-next';
import { AsyncEntry } from '@napi-rs/keyring';
import { deferred } from '../../../../common/deferred.ts';
import { keyringTexts } from '../../../../common/desktop/keyring-texts.ts';
import { SharedWork } from '../../../../common/shared-work.ts';
import type { Keyring } from '../../services.ts';
import type { Bus, BusObject } from './bus.ts';

const cipher = 'aes-256-gcm';
const authTagLength = 16;
const nonceLength = 12;
const idLength = 8;

const secrets: BusObject = {
  name: 'org.freedesktop.secrets',
  path: '/org/freedesktop/secrets',
  interface: 'org.freedesktop.Secret.Service',
};
const nothing = '/';

interface Key {
  id: string;
  secret: Buffer;
}

/**
 * Keeps its keys in the person's keyring, each under an id of its own that what it sealed begins with. So a key is never
 * overwritten, even when two companies begin at once or a keyring hides what it has.
 */
export class LinuxKeyring implements Keyring {
  readonly #known = new Map<string, Key>();
  /** One question for the person at a time, whoever asks. */
  readonly #asking = new SharedWork<Key>();
  #current?: Key;

  constructor(private readonly bus: Bus | undefined) {}

  async problem(): Promise<string | undefined> {
    if (!this.bus) return keyringTexts.none;
    try {
      await this.#currentKey();
      return undefined;
    } catch {
      const isThere = await this.bus.has('org.freedesktop.secrets').catch(() => false);
      return isThere ? keyringTexts.closed : keyringTexts.none;
    }
  }

  async encrypt(text: string): Promise<Uint8Array> {
    const { id, secret } = await this.#currentKey();
    const nonce = randomBytes(nonceLength);
    const sealing = createCipheriv(cipher, secret, nonce, { authTagLength });
    const body = Buffer.concat([sealing.update(text, 'utf8'), sealing.final()]);
    return Buffer.concat([Buffer.from(id, 'hex'), nonce, sealing.getAuthTag(), body]);
  }

  async decrypt(sealed: Uint8Array): Promise<string> {
    const bytes = Buffer.from(sealed);
    const start = idLength + nonceLength;
    const { secret } = await this.#key(bytes.toString('hex', 0, idLength));
    const opening = createDecipheriv(cipher, secret, bytes.subarray(idLength, start), { authTagLength });
    opening.setAuthTag(bytes.subarray(start, start + authTagLength));
    return Buffer.concat([opening.update(bytes.subarray(start + authTagLength)), opening.final()]).toString('utf8');
  }

  async #currentKey(): Promise<Key> {
    this.#current ??= await this.#asking.run('current', async () => {
      await this.#open();
      const id = await entry('current key').getPassword();
      // The person may have deleted the key itself.
      return (id ? await readKey(id) : undefined) ?? makeKey();
    });
    return this.#current;
  }

  async #key(id: string): Promise<Key> {
    const known = this.#known.get(id) ?? (await this.#asking.run(id, () => this.#open().then(() => needKey(id))));
    this.#known.set(id, known);
    return known;
  }

  async #open(): Promise<void> {
    if (this.bus) await openKeyring(this.bus);
  }
}

/** Fails for a closed keyring. */
const entry = (name: string) => new AsyncEntry('Tamsel', name, { linux: { store: 'secret-service' } });

async function readKey(id: string): Promise<Key | undefined> {
  const secret = await entry(`key ${id}`).getPassword();
  return secret ? { id, secret: Buffer.from(secret, 'base64') } : undefined;
}

async function needKey(id: string): Promise<Key> {
  const key = await readKey(id);
  if (!key) throw new Error('The keyring does not have this key.');
  return key;
}

async function makeKey(): Promise<Key> {
  const key = { id: randomBytes(idLength).toString('hex'), secret: randomBytes(32) };
  await entry(`key ${key.id}`).setPassword(key.secret.toString('base64'));
  await entry('current key').setPassword(key.id);
  return key;
}

/**
 * Has the system ask the person for the password of a keyring that is shut, or of a new one: where signing in to the
 * desktop makes none, there is none to keep anything in. The package that reads it would ask too, but wait for good for
 * a keyring that ends meanwhile, and keep this process from ending.
 */
async function openKeyring(bus: Bus): Promise<void> {
  const [usual] = await bus.call(secrets, 'ReadAlias', 's', 'default');
  const named = { 'org.freedesktop.Secret.Collection.Label': new Variant('s', 'Default keyring') };
  const [, question] =
    usual === nothing
      ? await bus.call(secrets, 'CreateCollection', 'a{sv}s', named, 'default')
      : await bus.call(secrets, 'Unlock', 'ao', [usual]);
  if (question !== nothing)
    await ask(bus, { ...secrets, path: String(question), interface: 'org.freedesktop.Secret.Prompt' });
}

async function ask(bus: Bus, prompt: BusObject): Promise<void> {
  const isOpen = deferred<boolean>();
  const stops = [
    await bus.listen(prompt, (_, [isDismissed]) => isOpen.resolve(isDismissed === false)),
    await bus.onEnd(prompt.name, () => isOpen.resolve(false)),
  ];
  try {
    await bus.call(prompt, 'Prompt', 's', '');
    if (!(await isOpen.promise)) throw new Error('The keyring stays shut.');
  } finally {
    for (const stop of stops) stop();
  }
}
