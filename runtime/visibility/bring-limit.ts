import { OstrelError } from '../../common/errors.ts';
import { isPersonId } from '../../common/ids.ts';
import { dayMs } from '../../common/time/durations.ts';
import type { Services } from '../services.ts';
import { isPartnerHere } from './partner.ts';

/**
 * How much of each kind a colleague may bring into the company in a day, from all of their devices together. An honest PC
 * that was off for three months brings less than half of it at once, and so does a busy day.
 */
const mostADay = {
  conversations: 60,
  tasks: 200,
  messages: 3000,
  changes: 3000,
  appointments: 60,
  calendars: 20,
  files: 1000,
  /** In all of their files, as much as comes from their PCs unasked. */
  megabytes: 5000,
  /** Into the lists of the company, as its own PCs tell of them: one may be stolen. A hundred people have fewer in all. */
  devices: 500,
  /** That ring at the owner with words of theirs, where nothing else of theirs is counted with them. */
  notices: 10,
} as const;

export type Brought = keyof typeof mostADay;

type Needs = Pick<Services, 'kv' | 'clock'>;

interface Counted {
  /** Falls to nothing within a day. Below zero is room that the owner has given. */
  count: number;
  at: number;
}

const counted = 'people.brought';
const keyOf = (personId: string, kind: Brought) => `${personId}/${kind}`;

/** Whether one more may come in now. Then it counts. */
export function mayBring(services: Needs, personId: string, kind: Brought): boolean {
  return bringsOf(services, personId, kind, 1) === 1;
}

/** How many of so many may come in now. Those count. */
export function bringsOf(services: Needs, personId: string, kind: Brought, wanted: number): number {
  const count = countNow(services, personId, kind);
  const given = Math.min(wanted, Math.max(0, Math.floor(mostADay[kind] - count)));
  if (given > 0) note(services, personId, kind, count + given);
  return given;
}

/** The owner takes in so many more. */
export function makeRoom(services: Needs, personId: string, kind: Brought, more: number): void {
  note(services, personId, kind, countNow(services, personId, kind) - more);
}

/** For what is made here in somebody's name. Only colleagues are counted. */
export function refuseFlood(services: Needs & Pick<Services, 'pcs'>, authorId: string, kind: Brought, count = 1): void {
  if (!isPersonId(authorId) || isPartnerHere(services, authorId)) return;
  if (bringsOf(services, authorId, kind, count) === count) return;
  const text = `That is more than the company takes from one person in a day (${mostADay[kind]} ${kind}). Try again later.`;
  throw new OstrelError('rate_limited', text, { details: { kind } });
}

function countNow({ kv, clock }: Needs, personId: string, kind: Brought): number {
  const now = clock.now();
  const { count = 0, at = now } = kv.get<Counted>(counted, keyOf(personId, kind)) ?? {};
  // A clock that was ahead must not keep the count up.
  const passed = at > now ? dayMs : now - at;
  return count > 0 ? Math.max(0, count - (mostADay[kind] * passed) / dayMs) : count;
}

function note({ kv, clock }: Needs, personId: string, kind: Brought, count: number): void {
  kv.set(counted, keyOf(personId, kind), { count, at: clock.now() } satisfies Counted, clock.now());
}
