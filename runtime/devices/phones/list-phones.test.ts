import { expect, test } from 'vitest';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { listPhones, phoneReachRule } from './list-phones.ts';

test('agents are told of the phones that they may use: the person’s, and those on a cable where their tools run', async () => {
  const services = await testServices();
  const { people, pcs, numbers, phoneUse } = services;
  const { id: personId } = people.save({ name: 'Ann' });
  const anns = { personId, user: numbers.userOf(personId)?.n };
  const add = (name: string, fields: object) => {
    pcs.store.upsert(testDevice(name, fields));
    pcs.emit(name);
  };
  add('Anns', { kind: 'phone', ...anns });
  const here = () => phoneReachRule.here(services);
  expect([listPhones(services), here()]).toEqual([[], phoneUse.adbInstalled()]);
  add('Own', { kind: 'phone' });
  add('Laptop', { ...anns, caps: { appPhones: ['Anns'], adbPhones: ['cabled'] } });
  add('Firm', { joinedAs: 'employee', caps: { adbPhones: ['firms'] } });
  expect([listPhones(services).map(({ id, via, use, pc }) => [id, via, use, pc]), here()]).toEqual([
    [
      ['Own', 'app', 'away', undefined],
      ['cabled', 'adb', undefined, 'Laptop'],
    ],
    true,
  ]);
});

test('phones of one name are told apart, and so are the PCs that they hang on', async () => {
  const services = await testServices();
  const { pcs } = services;
  const add = (id: string, name: string, fields: object) => {
    pcs.store.upsert({ ...testDevice(id, fields), name });
    pcs.emit(id);
  };
  for (const phone of ['one', 'two']) {
    add(phone, 'Pixel', { kind: 'phone' });
    add(`pc of ${phone}`, 'vm', { caps: { appPhones: [phone] } });
  }
  const phones = listPhones(services);
  expect(phones.map(({ name, pc }) => [name, pc])).toEqual(
    ['one', 'two'].map((phone) => [pcs.nameOf(phone), pcs.nameOf(`pc of ${phone}`)]),
  );
  expect(new Set(phones.flatMap(({ name, pc }) => [name, pc])).size).toBe(4);
});

test('at the PC of somebody who leads with the owner, agents use the owner’s phone', async () => {
  const services = await testServices();
  const { people, pcs, numbers, db } = services;
  const partner = numbers.userOf(people.save({ name: 'Ann', role: 'ceo' }).id)?.n ?? 0;
  const { id: self, user: owner } = pcs.self()!;
  db.run('UPDATE devices SET user_n = ? WHERE self', [partner]);
  for (const [name, user] of Object.entries({ Anns: partner, Owners: owner }))
    pcs.store.upsert(testDevice(name, { kind: 'phone', user }));
  for (const id of [self, 'Anns', 'Owners']) pcs.emit(id);
  expect(listPhones(services).map(({ id }) => id)).toEqual(['Owners']);
});
