import { keyringTexts } from '../../../common/desktop/keyring-texts.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { Keyring } from '../../platform/services.ts';

const { noStorage } = keyringTexts;

/** Seals the company's secrets with what the system's keyring keeps. Without a keyring it refuses. */
export class SecretStorage {
  constructor(private readonly keyring: Keyring | undefined) {}

  /** Why nothing can be kept safely now. */
  async problem(): Promise<string | undefined> {
    return this.keyring ? this.keyring.problem().catch(() => noStorage) : noStorage;
  }

  async encrypt(plain: unknown): Promise<Uint8Array> {
    if (typeof plain !== 'string' || plain.length > mebibyte) return throwBadRequest('Invalid secret.');
    return (await this.#ready()).encrypt(plain);
  }

  async decrypt(sealed: unknown): Promise<string> {
    if (!(sealed instanceof Uint8Array) || sealed.length === 0 || sealed.length > 2 * mebibyte) {
      return throwBadRequest('Invalid secret.');
    }
    const keyring = await this.#ready();
    return keyring.decrypt(sealed).catch((cause) => {
      throw new OstrelError('unavailable', 'A stored secret could not be decrypted on this system.', { cause });
    });
  }

  async #ready(): Promise<Keyring> {
    const problem = await this.problem();
    return this.keyring && !problem ? this.keyring : throwUnavailable(problem ?? noStorage);
  }
}
