import { expect, test } from 'vitest';
import { withGiven, withStop, withStopLeft } from '../../../../common/calls/record-changes.ts';
import type { CallRecord, CallStop } from '../../../../common/records/call.ts';
import { testDevice } from '../../../../tests/support/numbered-pc.ts';
import { joinRecords } from './join-records.ts';

const begun: CallRecord = { id: 'call_1', participant: 'device:pc', name: 'PC', pc: 'home', startedAt: 0, lines: [] };

function stopped(record: CallRecord, at: number, ...agentIds: string[]): CallRecord {
  const work = agentIds.map((agentId) => ({ agentId, ran: true, parts: [], doing: '', wokenBy: [] }));
  const stop: CallStop = {
    ...record.stop,
    at,
    by: 'word',
    work: [...(record.stop?.work ?? []), ...work],
    explained: 0,
  };
  return withStop(record, stop);
}

const given = (record: CallRecord, agentId: string, at: number) =>
  withGiven(record, { agentId, text: `does ${at}`, wokenBy: [] }, at);
const resumed = ({ stop: _, ...record }: CallRecord): CallRecord => record;
const taken = (record: CallRecord): CallRecord => ({ ...record, pc: 'office', heldSince: 50 });

/** Who is stopped, and who was given something meanwhile. */
function onHold({ stop }: CallRecord): string {
  if (!stop || stop.left) return 'nothing';
  const ids = (some: readonly { agentId: string }[] = []) => some.map(({ agentId }) => agentId).join(' ');
  return `${ids(stop.work)} / ${ids(stop.given)}`;
}

const maraStopped = stopped(begun, 10, 'mara');

test.each<[string, CallRecord, CallRecord, string]>([
  ['a stop that was never heard of', maraStopped, taken(begun), 'mara / '],
  ['one that was let go on', maraStopped, taken(resumed(maraStopped)), 'nothing'],
  ['one that was left', maraStopped, taken(withStopLeft(maraStopped)), 'nothing'],
  ['two that never heard of each other', maraStopped, stopped(taken(begun), 60, 'mara', 'ida'), 'mara ida / '],
  ['what was taken on in one', given(maraStopped, 'ben', 11), taken(maraStopped), 'mara / ben'],
  ['the same after that was let go on', given(maraStopped, 'ben', 11), taken(resumed(maraStopped)), 'ben / ben'],
  ['one that was let go on before it was taken there', resumed(maraStopped), taken(maraStopped), 'nothing'],
  [
    'the same beside a new stop',
    stopped(given(maraStopped, 'ben', 11), 60, 'ida'),
    taken(resumed(given(maraStopped, 'ben', 11))),
    'ida / ',
  ],
  ['what has begun with it', given(maraStopped, 'ben', 11), taken(resumed(given(maraStopped, 'ben', 11))), 'nothing'],
])('of a call that went on elsewhere, %s', (_, here, there, expected) => {
  const versions: Record<string, string> = { home: '0.3.47', office: '0.3.47' };
  const on = (self: string) => ({
    self: () => testDevice(self),
    store: { get: (id: string) => testDevice(id, { caps: { version: versions[id] } }) } as never,
  });
  const atHome = joinRecords(here, there, on('home'));
  expect(onHold(atHome)).toBe(expected);
  // Whichever way it arrives, and once more: no PC answers the other for ever.
  for (const again of [joinRecords(there, here, on('office')), joinRecords(there, atHome, on('office'))])
    expect(again).toEqual(atHome);
  expect(joinRecords(atHome, there, on('home'))).toEqual(atHome);

  versions.office = '0.3.46';
  expect(joinRecords(here, there, on('home'))).toEqual(there);
});

test('what an agent would take up again stays stopped wherever either had stopped it', () => {
  const inChats = (record: CallRecord, at: number, ...begun: string[]) =>
    withStop(record, {
      at,
      by: 'word',
      work: [{ agentId: 'mara', ran: true, begun, parts: [], doing: '', wokenBy: [] }],
      explained: 0,
    });
  const [here, there] = [inChats(begun, 10, 'b', 'c'), inChats(taken(begun), 60, 'a', 'b')];
  const store = { get: (id: string) => testDevice(id, { caps: { version: '0.3.47' } }) } as never;
  const joined = joinRecords(here, there, { self: () => testDevice('home'), store });
  expect(joined.stop?.work).toMatchObject([{ agentId: 'mara', begun: ['a', 'b', 'c'] }]);
  expect(joinRecords(there, here, { self: () => testDevice('office'), store })).toEqual(joined);
});
