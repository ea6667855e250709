import { signal } from '@preact/signals';
import type { PlainMethod } from '../../../../common/methods/changing-methods.ts';
import type { Method } from '../../../../common/methods/methods.ts';
import type { SessionInfo } from '../../../../common/records/session-info.ts';

/** Who this connection is; null before the first answer. */
export const session = signal<SessionInfo | null>(null);

/** Every optional read and every control that calls a method asks this first, or `mayCall` where a record is concerned. */
export function canCall(method: PlainMethod): boolean {
  return isAllowed(method);
}

/** The caller's right alone: for reading a list, and for what has no record yet. */
export function isAllowed(method: Method): boolean {
  return session.value?.allowedMethods.includes(method) ?? false;
}
