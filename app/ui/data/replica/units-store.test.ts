import { expect, test } from 'vitest';
import { dayMs } from '../../../../common/time/durations.ts';
import { type Change, type UnitStorage, UnitsStore } from './units-store.ts';

const now = 100 * dayMs;
const text = (version: number, s: object | null = { body: 'x', created_at: now }, id = 'm1', k = 'messages') => ({
  k,
  id,
  v: `1.2.${version}`,
  at: version,
  s,
});

function newPhone(stored = new Map<string, unknown>()) {
  const disk = { full: false };
  const storage: UnitStorage = {
    entries: async (prefix) => [...stored].filter(([key]) => key.startsWith(prefix)),
    async write(entries) {
      if (disk.full) throw new Error('quota exceeded');
      for (const [key, value] of entries) value === undefined ? stored.delete(key) : stored.set(key, value);
    },
  };
  const units = new UnitsStore(storage, () => now);
  const told: Change[] = [];
  units.onChange = (changes) => told.push(...changes);
  return { units, told, disk, stored };
}

test('a phone takes newer versions of what it keeps, tells of them, and has them at the next start', async () => {
  const { units, told, stored } = newPhone();
  const old = { created_at: now - 15 * dayMs };
  const [second, gone] = [{ created_at: now, body: 'second' }, text(4, null, 'never here')];
  await units.take({ units: [text(1), text(1, old, 'm2'), text(2, {}, 'k1', 'knowledge'), gone, { k: 'NO' }, null] });
  await units.take({ units: [text(3, second), text(2), text(3, { body: 'twin' })], seen: { '1.2': 3, 'a.b': 9 } });
  expect(told.map(({ id, s }) => [id, s?.body])).toEqual([
    ['m1', 'x'],
    ['m1', 'second'],
  ]);
  const again = newPhone(stored);
  expect(await again.units.open()).toMatchObject([{ id: 'm1', s: second }]);
  expect(await again.units.have({})).toEqual({ seen: { '1.2': 3 }, all: {} });
  await again.units.take({ units: [text(5, old)] });
  expect(again.told).toEqual([{ k: 'messages', id: 'm1', s: null }]);
});

test.each([
  [{ status: 'open', updated_at: 0 }, true],
  [{ status: 'done', updated_at: now - dayMs }, true],
  [{ status: 'done', updated_at: now - 15 * dayMs }, false],
  [{ status: 'open', notes: 'x'.repeat(5 * 1024 * 1024) }, false],
])('of tasks, the open ones and those of the last two weeks are kept, but none that is huge', async (row, kept) => {
  const { units, told } = newPhone();
  expect(await units.take({ units: [text(1, row, 't', 'tasks')], seen: { '1.2': 1 } })).toEqual({ seen: { '1.2': 1 } });
  expect(told).toHaveLength(kept ? 1 : 0);
});

test('what could not be stored is not claimed by a later request, until it has come again', async () => {
  const { units, disk } = newPhone();
  disk.full = true;
  expect(await units.take({ units: [text(31)] })).toMatchObject({ failed: [{ id: 'm1', why: 'quota exceeded' }] });
  disk.full = false;
  expect(await units.take({ units: [text(40, null, 'm2')], seen: { '1.2': 40 } })).toEqual({ seen: { '1.2': 30 } });
  expect(await units.take({ units: [text(31)], seen: { '1.2': 40 } })).toEqual({ seen: { '1.2': 40 } });
});

test('nor is what came beyond the limit of one request', async () => {
  const { units, told } = newPhone();
  const many = Array.from({ length: 20_001 }, (_, n) => text(n + 1, { created_at: now }, `m${n}`));
  expect(await units.take({ units: many, seen: { '1.2': 20_001 } })).toEqual({ seen: {} });
  expect(told).toHaveLength(20_000);
});

test('a chat keeps the time of its last line once that has aged', async () => {
  const line = (id: string, daysAgo: number, more = {}) =>
    text(1, { conversation_id: 'c', created_at: now - daysAgo * dayMs, ...more }, id);
  const { v, at } = text(1);
  const chat = { v, at, s: { last_message_at: now - 30 * dayMs } };
  const stored = new Map<string, unknown>([
    ['unit:conversations/c', chat],
    ...[line('old', 20), line('last', 15), line('quiet', 14.5, { silent: 1 })].map((unit): [string, unknown] => [
      `unit:messages/${unit.id}`,
      unit,
    ]),
  ]);
  // The lines are gone at the second start.
  for (const phone of [newPhone(stored), newPhone(stored)])
    expect(await phone.units.open()).toMatchObject([{ id: 'c', s: { last_message_at: now - 15 * dayMs } }]);
});

test('all is taken once more, and stays meanwhile, from a PC that says more with a record than the one before it', async () => {
  const more = text(7, { ...text(7).s, more: 1 });
  const { units, told, stored } = newPhone();
  await units.take({ units: [text(7)], seen: { '1.2': 9 } });
  expect(await units.have({})).toMatchObject({ seen: { '1.2': 9 } });
  expect(await units.have({ form: 2 })).toMatchObject({ seen: {} });
  // It is closed before all has come.
  const again = newPhone(stored);
  expect(await again.units.open()).toMatchObject([text(7)]);
  expect(await again.units.have({ form: 2 })).toMatchObject({ seen: {} });
  await again.units.take({ units: [more], seen: { '1.2': 9 } });
  expect([told, again.told]).toMatchObject([[{ s: text(7).s }], [{ s: more.s }]]);
  for (const form of [2, undefined])
    expect(await newPhone(stored).units.have({ form })).toMatchObject({ seen: { '1.2': 9 } });
});

test('a phone that was removed keeps nothing', async () => {
  const { units, stored } = newPhone(new Map([['draft:c', 1]]));
  const taking = units.take({ units: [text(1)], seen: { '1.2': 1 } });
  await units.forget();
  await taking;
  expect([...stored.keys()]).toEqual(['draft:c']);
});
