import { expect, test } from 'vitest';
import type { Device } from '../../common/records/device.ts';
import type { Message } from '../../common/records/message.ts';
import { testDevice } from '../../tests/support/numbered-pc.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { heldLine } from '../sync/members/company-agent-held.ts';
import { arrivalLine } from '../sync/moves/move-lines.ts';

const online = { status: 'online' } as const;

test.each<[string, Partial<Device>[], { own: number; duties: boolean; humanHere: boolean }]>([
  ['alone', [], { own: 0, duties: true, humanHere: true }],
  ['with an earlier PC of the person', [online], { own: 1, duties: false, humanHere: false }],
  ['with an earlier one that is off', [{ status: 'offline' }], { own: 1, duties: true, humanHere: true }],
  ['with a later one', [{ ...online, id: 'zzz' }], { own: 1, duties: true, humanHere: true }],
  ['with one that only pairs', [{ status: 'pairing' }], { own: 0, duties: true, humanHere: true }],
  ['with a removed one', [{ status: 'revoked', revokedAt: 1 }], { own: 0, duties: true, humanHere: true }],
  ['with a member’s PC', [{ ...online, personId: 'per_ann' }], { own: 0, duties: true, humanHere: true }],
  ['with a phone', [{ ...online, kind: 'phone' }], { own: 0, duties: true, humanHere: true }],
  ['at an employer', [{ ...online, joinedAs: 'employee' }], { own: 0, duties: false, humanHere: true }],
])('what a PC does %s', async (_, others, expected) => {
  const { pcs } = (await testCompany()).services;
  for (const other of others) pcs.store.upsert(testDevice('a-pc', other));
  expect({
    own: pcs.own().length,
    duties: pcs.keepsCompanyDuties(),
    humanHere: pcs.ownerRunsHere('human'),
  }).toEqual(expected);
});

test('an agent runs where its record says', async () => {
  const { services, ben } = await testCompany();
  const { pcs, agents } = services;
  const laptop = pcs.store.upsert(testDevice('a-laptop'));
  const runsHere = () => [pcs.agentElsewhere(ben), pcs.ownerRunsHere(ben)];
  expect(runsHere()).toEqual([undefined, true]);
  agents.update(ben, { deviceId: laptop.id });
  expect(runsHere()).toEqual([laptop.id, false]);
});

test('the PC of a member who becomes CEO stays theirs: no agent of the owner goes on there', async () => {
  const { services, ann } = await testCompany();
  const { pcs, people, numbers, clock } = services;
  const join = (id: string) =>
    pcs.store.upsert(testDevice(id, { user: numbers.userOf(ann)?.n, pairedAt: clock.now() }));
  join('as-member');
  clock.advance(1000);
  people.save({ id: ann, role: 'ceo' });
  clock.advance(1000);
  join('as-ceo');
  expect(pcs.own().map(({ id }) => id)).toEqual(['as-ceo']);
});

test('PCs of one name are told apart wherever somebody reads of one', async () => {
  const { services, ben } = await testCompany();
  const { pcs } = services;
  const link = (id: string, name: string) =>
    pcs.store.upsert(testDevice(id, { name, pairedAt: services.clock.now() })).n;
  const one = link('one', 'Tower');
  expect(pcs.nameOf('one')).toBe('Tower');
  const two = link('two', 'TOWER');
  expect([one === two, pcs.nameOf('gone')]).toEqual([false, undefined]);
  const failed = { conversationId: '', authorId: ben, createdAt: services.clock.now() } as Message;
  expect(heldLine(services, 'line', failed, 'one')?.body).toContain(`says why on Tower · no. ${one}, where`);
  expect(arrivalLine(services, pcs.store.get('two'), true)).toContain(`moved from TOWER · no. ${two};`);
});
