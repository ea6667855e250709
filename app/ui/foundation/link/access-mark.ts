import { fnvKey } from '../../../../common/text/fnv.ts';
import { readLocal, writeLocal } from '../storage/local-store.ts';

/** Close codes: the token is not accepted, was revoked, is unknown to this runtime. */
export type Refusal = 4401 | 4403 | 4404;

const key = 'ot.revoked';

export function isAccessCode(code: number): code is Refusal {
  return code === 4401 || code === 4403 || code === 4404;
}

/** Remembers a revoked token or key by its fingerprint: it stays revoked when the runtime later only says "unauthorized". */
export class AccessMark {
  #mark?: string;

  closed(code: number, shown: string): Refusal | null {
    if (code === 4403) this.#write(fnvKey(shown));
    if (code === 4401 && (readLocal(key) ?? this.#mark) === fnvKey(shown)) return 4403;
    return isAccessCode(code) ? code : null;
  }

  answered(): void {
    this.#write(undefined);
  }

  #write(mark: string | undefined): void {
    this.#mark = mark;
    writeLocal(key, mark);
  }
}
