import { asText, type JsonObject } from '../../../../common/json.ts';
import { ownPushKey } from '../../../devices/push/vapid-key.ts';
import { heldKeysNamespace } from '../../../devices/push/web-push.ts';
import type { Services } from '../../../services.ts';
import { openSealed } from '../open-sealed.ts';
import type { HowWritten, OutsideKind, ReportChange } from '../sync-kind.ts';

const maxKeyLength = 200;

type Needs = Pick<Services, 'kv' | 'host' | 'clock' | 'bus'>;

/** The private keys under which browsers subscribed at each PC, so that any of them can reach those browsers. */
export class PushKeysKind implements OutsideKind {
  readonly name = 'vapid';
  readonly isOutside = true;

  constructor(private readonly services: Needs) {}

  async keys(): Promise<string[]> {
    const own = ownPushKey(this.services.kv)?.publicKey;
    return [...(own ? [own] : []), ...this.services.kv.list(heldKeysNamespace).map(({ key }) => key)];
  }

  async read(key: string): Promise<JsonObject | undefined> {
    const { host } = this.services;
    const sealed = this.#sealed(key);
    const priv = sealed && (await openSealed(host, Buffer.from(sealed, 'base64')));
    return priv ? { priv } : undefined;
  }

  /** A key never changes. */
  compared(): JsonObject {
    return {};
  }

  async has(key: string): Promise<boolean> {
    return this.#sealed(key) !== undefined;
  }

  async write(key: string, { priv }: JsonObject): Promise<HowWritten> {
    const { kv, host, clock } = this.services;
    if (ownPushKey(kv)?.publicKey === key) return undefined;
    const isKey = typeof priv === 'string' && priv.length <= maxKeyLength && key.length <= maxKeyLength;
    if (!isKey) throw new Error('not a push key');
    const cipher = Buffer.from(await host.encrypt(priv)).toString('base64');
    kv.set(heldKeysNamespace, key, { cipher }, clock.now());
    return undefined;
  }

  async drop(key: string): Promise<void> {
    this.services.kv.delete(heldKeysNamespace, key);
  }

  emit(): void {}

  listen(report: ReportChange): () => void {
    const { bus, kv } = this.services;
    return bus.on('pwa.updated', () => {
      const own = ownPushKey(kv)?.publicKey;
      if (own) report(this.name, own);
    });
  }

  #sealed(key: string): string | undefined {
    const { kv } = this.services;
    const own = ownPushKey(kv);
    if (own?.publicKey === key) return own.privateCipher;
    return asText(kv.get<JsonObject>(heldKeysNamespace, key)?.cipher) || undefined;
  }
}
