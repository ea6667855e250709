import { isPublicKey } from '../mesh/device-info.ts';
import { type LinkCipher, newRelayBox, ownerBox } from './relay-box.ts';

/** About 6 MB. */
const maxUsedKeys = 65_536;

/** What others seal to this PC. */
export class OwnBox {
  readonly #box = newRelayBox();
  readonly #used = new Set<string>();

  get pub(): string {
    return this.#box.pub;
  }

  constructor(private readonly maxKeys = maxUsedKeys) {}

  /** A full one must give way to another, since it could not tell a repeated key any more. */
  get isFull(): boolean {
    return this.#used.size >= this.maxKeys;
  }

  /** Once for each key of an opener: a second answer under the same keys would give both away. */
  open(e: unknown, label: string): LinkCipher | undefined {
    if (!isPublicKey(e) || this.#used.has(e) || this.isFull) return undefined;
    this.#used.add(e);
    return ownerBox(this.#box, e, label);
  }
}
