import { canonicalJson } from '../../common/canonical-json.ts';
import { sha256Hex } from '../../machine/encodings.ts';

/** Two calls are the same step exactly when this is equal. */
export function stepFingerprint(name: string, args: unknown): string {
  return sha256Hex(`${name}\0${canonicalJson(args)}`).slice(0, 32);
}
