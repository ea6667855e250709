import { randomBytes } from 'node:crypto';

/** Its beginning tells every company of this PC that it must never be shown (`app-tokens.ts`). */
export function newToken(): string {
  return `otl_${randomBytes(32).toString('hex')}`;
}
