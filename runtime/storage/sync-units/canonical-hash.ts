import { createHash } from 'node:crypto';
import { canonicalJson } from '../../../common/canonical-json.ts';

/** Tells whether two PCs hold the same state of a record; it protects nothing. */
export function canonicalHash(value: unknown): string {
  return createHash('sha1').update(canonicalJson(value)).digest('hex');
}
