import { expect, test } from 'vitest';
import type { DeviceEntry } from '../../../../common/records/numbers.ts';
import { twoPcs } from '../two-pcs.test-support.ts';
import { admittedEntry } from './list-kinds.ts';

const phone = {
  id: 'dev_phone00000',
  name: 'Phone',
  kind: 'phone',
  role: 'client',
  fingerprint: 'f',
  publicKey: 'cGhvbmU',
} as const;
const rest = { addresses: [] as string[], caps: {}, status: 'online', self: false, pairedAt: 9, user: 1 } as const;

test('a new phone and its removal reach the other PC, which lets a removed device in on nobody’s word', async () => {
  const { home, laptop, meet, give, lacking } = await twoPcs();
  await meet();
  home.pcs.store.upsert({ ...phone, ...rest });
  home.pcs.emit(phone.id);
  const early = await lacking(home, laptop);
  expect(await meet()).toEqual([]);
  const n = home.pcs.store.get(phone.id)?.n ?? 0;
  expect(laptop.numbers.device(n)).toEqual(home.numbers.device(n));

  laptop.pcs.store.patch(phone.id, { status: 'revoked', revokedAt: laptop.clock.now() });
  laptop.pcs.emit(phone.id);
  home.clock.advance(3_600_000);
  home.pcs.store.patch(phone.id, { name: 'Old phone' });
  home.pcs.emit(phone.id);
  await meet();
  for (const pc of [home, laptop])
    expect(pc.numbers.device(n)).toMatchObject({ name: 'Old phone', removedAt: expect.any(Number) });

  // This PC heard of the removal before it heard of the phone.
  laptop.db.run('DELETE FROM devices WHERE id = ?', [phone.id]);
  laptop.db.run("DELETE FROM sync_units WHERE kind = 'devices'");
  laptop.devices.hooks.company = { isRemoved: (key: string) => key === phone.publicKey } as never;
  await give(home, laptop, early);
  expect(laptop.numbers.device(n)?.removedAt).toBeDefined();
});

test('PCs that were linked before names travelled show the name that the person gave the second one', async () => {
  const { home, laptop, meet } = await twoPcs((first, second) => {
    const known = second.pcs.self();
    if (!known) throw new Error('The laptop has no row.');
    const { n: _, user: __, ...row } = known;
    first.pcs.store.upsert({ ...row, self: false });
    second.pcs.store.patch(known.id, { name: 'Studio' });
  });
  await meet();
  const id = laptop.pcs.self()?.id ?? '';
  expect([home, laptop].map(({ pcs }) => pcs.store.get(id)?.name)).toEqual(['Studio', 'Studio']);
});

test('the owner is one and the same on both PCs, whose new name comes with the settings', async () => {
  const { home, laptop, meet, lacking } = await twoPcs((_, later) => later.db.run('UPDATE users SET added_at = 99'));
  await meet();
  home.settings.update({ profile: { name: 'Dana' } });
  const sent = (await lacking(home, laptop)).map(({ k, id, v }) => [k, id, v]);
  await meet();
  const [here, there] = [home, laptop].map(({ sync }) => sync.records.units.get('users', '1'));
  expect(here).toEqual(there);
  expect(sent).toContainEqual(['users', '1', here?.v]);
});

test('a number that means somebody else here waits until the PCs have exchanged their lists', async () => {
  const { home, laptop, meet } = await twoPcs();
  await meet();
  const mara = home.agents.create({ name: 'Mara', createdBy: 'human' });
  const ben = laptop.agents.create({ name: 'Ben', createdBy: 'human' });
  // As a PC does that has not heard of the other one.
  laptop.db.run('UPDATE users SET n = ? WHERE ref = ?', [home.numbers.userOf(mara.id)?.n ?? 0, ben.id]);
  await expect(meet()).rejects.toThrow('the numbers differ yet');
  await laptop.numbers.exchange(async (lists) => (await home.numbers.answer(lists)).ours);
  expect(await meet()).toEqual([]);
  for (const { numbers } of [home, laptop]) {
    const names = numbers.users().map(({ name }) => name);
    expect(names).toEqual(expect.arrayContaining(['Mara', 'Ben']));
  }
});

test('a member’s device speaks for itself and for new devices of that member, never for others', async () => {
  const { home } = await twoPcs();
  const { id } = home.people.save({ name: 'Ann' });
  const user = home.numbers.userOf(id)?.n ?? 0;
  const pc = {
    n: 8,
    user,
    kind: 'pc',
    name: "Ann's PC",
    key: 'YW5u',
    ref: 'dev_ann0000000',
    commOnly: false,
    addedAt: 1,
  } as const;
  home.numbers.put({ list: 'devices', entry: pc });
  home.pcs.emit(pc.ref);
  const says = (entry: object, k = 'devices') => {
    const { n } = entry as DeviceEntry;
    return admittedEntry(home, { k, id: String(n), s: { ...entry } }, { device: 8 })?.entry;
  };
  const owners = home.numbers.device(1) as DeviceEntry;
  const newPhone = { ...pc, n: 9, kind: 'phone', key: 'bmV3', ref: 'dev_new0000000', addedBy: 8 };
  const me = home.numbers.user(user);
  expect([says({ ...pc, name: 'Den', user: 1, commOnly: true }), says(newPhone)]).toEqual([
    { ...pc, name: 'Den' },
    { ...newPhone, addedAt: expect.any(Number) },
  ]);
  const forged = [
    { ...pc, n: 1 },
    { ...owners, name: 'Mine' },
    { ...owners, key: pc.key },
    { ...newPhone, user: 1 },
    { ...newPhone, key: owners.key },
    { ...newPhone, n: 1 },
    { ...newPhone, n: 999_999_999 },
    { ...newPhone, addedBy: 1 },
  ];
  expect(forged.map((entry) => says(entry))).toEqual(forged.map(() => undefined));
  expect([says({ ...me, role: 'ceo' }, 'users'), says({ ...me, n: 99, ref: 'per_x' }, 'users')]).toEqual([
    undefined,
    undefined,
  ]);
  expect(() => says({ ...pc, name: 'x'.repeat(1000) })).toThrow('not a device entry');
});
