import { expect, test } from 'vitest';
import { grownShare, withGiven, withShare, withStop } from '../../../../common/calls/record-changes.ts';
import { heldBy } from '../../../../common/calls/record-devices.ts';
import type { CallRecord } from '../../../../common/records/call.ts';
import { testDevice } from '../../../../tests/support/numbered-pc.ts';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { joinRecords } from './join-records.ts';

const pcs = ['home', 'office', 'attic'] as const;
type Pc = (typeof pcs)[number];
const agents = ['mara', 'ben', 'ida'];

/** One call on three PCs that change its record, and hear of each other's changes late, out of order or not before the end. */
function play(seed: number): string[] {
  const upTo = randomNumbers(seed);
  const pick = <Item>(items: readonly Item[]) => items[upTo(items.length)]!;
  const begun: CallRecord = { id: 'c', participant: 'device:pc', name: 'PC', pc: 'home', startedAt: 0, lines: [] };
  const versions: Record<Pc, CallRecord> = { home: begun, office: begun, attic: begun };
  const booked = new Map<string, number>();
  const read = new Map<string, number>();
  /** Each time at which work was put on hold, with its agent, until somebody who knew of it let it go on. */
  const onHold = new Map<number, string>();
  let holder: Pc = 'home';
  let now = 0;

  const heldHere = ({ stop }: CallRecord): { agentId: string; at?: number; also?: number[] }[] => [
    ...(stop?.work ?? []),
    ...(stop?.given ?? []),
  ];
  const moves: Record<string, (record: CallRecord, pc: Pc) => CallRecord> = {
    'takes it over'(record, pc) {
      holder = pc;
      return heldBy(record, { participant: 'device:pc', name: 'PC', pc }, now);
    },
    books(record, pc) {
      booked.set(pc, (booked.get(pc) ?? 0) + 1);
      return withShare(record, grownShare(record, { pc, costUsd: 1 }));
    },
    reads(record, pc) {
      const agent = pick(agents);
      read.set(`${pc} ${agent}`, now);
      const before = record.byPc?.find((share) => share.pc === pc)?.read ?? [];
      const others = before.filter(({ id }) => id !== agent);
      return withShare(record, grownShare(record, { pc, read: [...others, { id: agent, at: now }] }));
    },
    stops(record, pc) {
      const agentId = pick(agents);
      const work = record.stop?.work ?? [];
      if (record.pc !== pc || heldHere(record).some((one) => one.agentId === agentId)) return record;
      onHold.set(now, agentId);
      const one = { agentId, at: now, ran: true, parts: [], doing: '', wokenBy: [] };
      return withStop(record, { ...record.stop, at: now, by: 'word', explained: 0, work: [...work, one] });
    },
    'takes something on': (record, pc) => {
      const agentId = pick(agents);
      if (record.pc !== pc || !record.stop) return record;
      const changed = withGiven(record, { agentId, text: 'Do it.', wokenBy: [] }, now);
      onHold.set(changed.stop?.given?.at(-1)?.at ?? 0, agentId);
      return changed;
    },
    'lets the work go on'(record, pc) {
      if (record.pc !== pc) return record;
      for (const { at = 0, also = [] } of heldHere(record)) for (const time of [at, ...also]) onHold.delete(time);
      const { stop: _, ...rest } = record;
      return rest;
    },
  };

  /** Says whether it was any news. */
  function tell(from: Pc, to: Pc): boolean {
    const known = { self: () => testDevice(to), store: { get: (id: string) => testDevice(id) } as never };
    const joined = joinRecords(versions[to], versions[from], known);
    const isNew = JSON.stringify(sorted(joined)) !== JSON.stringify(sorted(versions[to]));
    versions[to] = joined;
    return isNew;
  }

  const steps: string[] = [];
  for (let step = 0; step < 14; step++) {
    // No two PCs do anything in the same millisecond.
    now += 10;
    const [pc, other, name] = [
      pick(pcs),
      pick(pcs),
      pick([...Object.keys(moves), 'stops', 'takes something on', 'tells', 'tells']),
    ];
    steps.push(name === 'tells' ? `${pc} tells ${other}` : `${pc} ${name}`);
    if (name !== 'tells') versions[pc] = moves[name]!(versions[pc], pc);
    else if (pc !== other) tell(pc, other);
  }
  let rounds = 0;
  const tellAll = () => pcs.flatMap((from) => pcs.map((to) => from !== to && tell(from, to))).some(Boolean);
  while (rounds < 5 && tellAll()) rounds++;

  const faults: string[] = [];
  if (rounds === 5) faults.push('the PCs answer each other for ever');
  const { byPc = [], pc: heldAt, stop } = versions.home;
  if (heldAt !== holder) faults.push('whoever took it over last does not hold it');
  for (const [pc, usd] of booked)
    if (byPc.find((share) => share.pc === pc)?.costUsd !== usd) faults.push(`what ${pc} booked is lost`);
  for (const [key, at] of read) {
    const share = byPc.find(({ pc }) => key.startsWith(pc));
    if (!share?.read?.some((one) => key.endsWith(one.id) && one.at === at)) faults.push(`what ${key} has read is lost`);
  }
  const stands = new Set(stop ? heldHere(versions.home).map(({ agentId }) => agentId) : []);
  for (const agentId of agents) {
    const isOnHold = [...onHold.values()].includes(agentId);
    if (isOnHold && !stands.has(agentId)) faults.push(`the stopped work of ${agentId} begins by itself`);
    if (!isOnHold && stands.has(agentId)) faults.push(`the work of ${agentId} stays stopped`);
  }
  return faults.map((fault) => `${seed}: ${fault}: ${steps.join(', ')}`);
}

/** PCs list what each of them did in any order. */
function sorted(record: CallRecord): CallRecord {
  return { ...record, byPc: record.byPc?.toSorted((a, b) => a.pc.localeCompare(b.pc)) };
}

// All that may go wrong when two versions of a call meet shows here first, in a second.
test('whatever PCs do in a call that they lost each other in, they agree on it, and nothing of it is lost', () => {
  const faults = Array.from({ length: 4000 }, (_, at) => play(at + 1)).flat();
  expect(faults.slice(0, 5)).toEqual([]);
});
