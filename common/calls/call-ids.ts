// Calls name people and devices in a way of their own, the same on all PCs. These are texts, and have types that no other id
// can be taken or compared for.
import type { CallParticipant } from '../records/call.ts';

declare const inCalls: unique symbol;

/** Elsewhere, people have the ids of their records. */
export interface CallPersonId {
  readonly [inCalls]: 'person';
}

/** "<pc>/device:<key>". Its own PC knows a device by the key alone. */
export interface CallDevice {
  readonly [inCalls]: 'device';
}

/** By their number in the company, as a PC that has none yet, or as a program says whose sound it brings. */
export function callPerson(
  form: `user:${number}` | `pc:${string}` | `caller:${string}` | `app:${string}`,
): CallPersonId {
  return storedCallPerson(form);
}

/** As a record or another PC has it. */
export function storedCallPerson(text: string): CallPersonId {
  return text as unknown as CallPersonId;
}

export function callKey({ pc = '', participant }: Pick<CallParticipant, 'pc' | 'participant'>): CallDevice {
  return `${pc}/${participant}` as unknown as CallDevice;
}

/** As its window's signals name it. */
export function windowAddress(device: CallDevice): string {
  return device as unknown as string;
}
