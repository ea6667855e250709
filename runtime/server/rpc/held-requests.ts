import type { JsonObject } from '../../../common/json.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { callerOf } from './answered-calls.ts';

/** Plenty for files that go up side by side: each piece is answered before the next one comes. */
const mostHeld = 32 * mebibyte;
/** What a number, a key or an empty list takes, at least. */
const valueBytes = 16;

/** What requests keep in memory until they are answered. Those of one person's pages and phones have room together. */
export class HeldRequests {
  readonly #held = new Map<string, number>();

  /** Gives the function to call with the answer, or nothing when there is no room. */
  hold(scope: CallerScope, request: JsonObject): (() => void) | undefined {
    // On this computer, whoever has the owner's token needs no request to fill its memory.
    if (scope.kind === 'owner') return () => {};
    const caller = callerOf(scope);
    const [held, bytes] = [this.#held.get(caller) ?? 0, bytesIn(request)];
    if (held + bytes > mostHeld) return undefined;
    this.#held.set(caller, held + bytes);
    return () => {
      const left = (this.#held.get(caller) ?? 0) - bytes;
      if (left > 0) this.#held.set(caller, left);
      else this.#held.delete(caller);
    };
  }
}

/** About what the value takes, however deep it is. */
function bytesIn(value: unknown): number {
  let bytes = 0;
  for (const left = [value]; left.length > 0; ) {
    const one = left.pop();
    bytes += valueBytes + (typeof one === 'string' ? one.length : 0);
    if (typeof one !== 'object' || one === null) continue;
    if (!Array.isArray(one)) for (const key of Object.keys(one)) bytes += key.length;
    for (const inner of Object.values(one)) left.push(inner);
  }
  return bytes;
}
