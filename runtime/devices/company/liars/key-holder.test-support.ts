import { toBase64Url } from '../../../../machine/encodings.ts';
import { newKeyPair, rawPublicKey, signData } from '../../../storage/devices/keys.ts';

/** A key pair and an id: all that a device needs to sign, and to be named. */
export class KeyHolder {
  readonly #pair = newKeyPair();
  readonly publicKey = rawPublicKey(this.#pair.publicKey);
  readonly key = toBase64Url(this.publicKey);
  readonly id: string;

  constructor(
    readonly name: string,
    readonly kind: 'pc' | 'phone' = 'pc',
  ) {
    this.id = `dev_${name.toLowerCase().padStart(12, '0')}`;
  }

  get info() {
    return { id: this.id, name: this.name, kind: this.kind, pub: this.key, addresses: [] };
  }

  sign(data: string | Uint8Array): string {
    return toBase64Url(signData(this.#pair.privateKey, Buffer.from(data as string)));
  }
}
