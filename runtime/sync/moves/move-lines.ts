import type { Device } from '../../../common/records/device.ts';
import { dayMonthTime } from '../../../common/time/format-time.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { addRepairNotes, forgetRepairNotes, repairNotesOf } from '../../turns/repair-notes.ts';
import { ownThread } from '../../visibility/companys-leader.ts';

/** The last line of each kind that an agent was given about its moves: a new one takes its place. */
const namespace = 'move.note';
const maxHandedOver = 6;
const maxNote = 4000;

type LineKind = 'branch' | 'arrival' | 'back';
type Lines = Partial<Record<LineKind, string>>;

export const leftNote =
  'My last turn was stopped when I moved to another PC – a call in flight may have been cut; I check what it did and go on.';

/** Tells the agent in its next turn. */
export function keepMoveLine(services: Services, agentId: string, text: string, kind: LineKind = 'branch'): void {
  const { db, kv, clock, log } = services;
  const keep = () => {
    const lines = kv.get<Lines>(namespace, agentId) ?? {};
    const thread = ownThread(services, agentId);
    forgetRepairNotes(services, agentId, thread, [lines[kind] ?? []].flat());
    addRepairNotes(services, agentId, thread, [text]);
    kv.set(namespace, agentId, { ...lines, [kind]: text }, clock.now());
  };
  guarded(log, 'move line not kept', () => db.tx(keep), { agentId });
}

/** What the agent's next turn was to read here goes with it, but for what was said about its moves. */
export function takeRepairNotes(services: Services, agentId: string): string[] {
  const lines = Object.values(services.kv.get<Lines>(namespace, agentId) ?? {});
  const thread = ownThread(services, agentId);
  const notes = repairNotesOf(services, agentId, thread);
  services.db.tx(() => {
    services.kv.delete(namespace, agentId);
    forgetRepairNotes(services, agentId, thread, notes);
  });
  return notes.filter((note) => !lines.includes(note)).slice(-maxHandedOver);
}

/**
 * The agent reads them as its own words. So they come from the person's own PCs alone: any other would order the agent
 * about in this person's turn.
 */
export function keepRepairNotes(services: Services, agentId: string, notes: unknown, from: string): void {
  if (!services.pcs.isOwnPc(from)) return;
  const texts = (Array.isArray(notes) ? notes : []).filter((note) => typeof note === 'string' && note !== '');
  addRepairNotes(
    services,
    agentId,
    ownThread(services, agentId),
    texts.slice(-maxHandedOver).map((note) => note.slice(0, maxNote)),
  );
}

/** `came`: the record did; "away" when the PC it comes from cannot be reached, "removed" when it is no longer ours. */
export function arrivalLine(services: Services, from: Device | undefined, came: boolean | 'away' | 'removed'): string {
  const now = services.clock.now();
  const time = (at: number) => dayMonthTime(at, personZone(services), now);
  const [there, here] = [nameOf(services, from), hereOf(services)];
  if (came === 'away') {
    const since = time(from?.lastSeenAt ?? now);
    return `My PC ${there} has not been reachable since ${since}, so I go on on ${here}; what I did there meanwhile joins my record once it is back. Files and programs that only ${there} has are out of reach until it is back.`;
  }
  if (came === 'removed')
    return `My PC ${there} was removed from the company, so I go on on ${here}; what I did there at the end may be missing from my record. Files and programs that only ${there} had are gone for me.`;
  const start = `Since ${time(now)} I run on ${here}, moved from ${there}`;
  return came
    ? `${start}; my record came with me.`
    : `${start}; my record did not come with me – what I did on ${there} stays there.`;
}

export function backLine(services: Services, pc: Device): string {
  return `${nameOf(services, pc)} is reachable again; I stay on ${hereOf(services)}.`;
}

export function branchLine(services: Pick<Services, 'pcs'>, pc: Device | undefined): string {
  return `While ${nameOf(services, pc)} and this device could not reach each other, both ran me; my record now holds the work of both.`;
}

/** Follows that line for a part, which may do the same as one there. */
export const partsLine = 'So what I am to do as this part may be done already: I look, and verify before repeating.';

function hereOf({ pcs }: Pick<Services, 'pcs'>): string {
  return pcs.nameOf() ?? 'this PC';
}

function nameOf({ pcs }: Pick<Services, 'pcs'>, pc: Device | undefined): string {
  return pc ? (pcs.nameOf(pc.id) ?? pc.id) : 'another PC';
}
