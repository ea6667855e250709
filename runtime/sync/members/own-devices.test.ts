import { expect, test } from 'vitest';
import { companyRoomId, humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Device } from '../../../common/records/device.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { syncKinds } from '../kinds/sync-kinds.ts';
import { SyncRecords } from '../records/sync-records.ts';
import { CompanyGates } from './company-gates.ts';

test("the owner's devices get what is theirs: a PC all but what is bound to another, a phone the last days", async () => {
  const { services, mara, ben } = await testCompany();
  services.sync.records = new SyncRecords(services, syncKinds(services));
  const gates = new CompanyGates(services);
  const now = services.clock.now();
  const add = (name: string, fields: Partial<Device>) => {
    services.pcs.store.upsert(testDevice(name, { user: 1, ...fields }));
    return { id: name, device: services.numbers.deviceByRef(name)!.n, user: 1 };
  };
  const [laptop, phone] = [add('Laptop', {}), add('Phone', { kind: 'phone' })];
  services.agents.update(ben, { homes: [services.pcs.self()!.id] });

  const cases: [kind: string, id: string, state: JsonObject | null, ...goes: [laptop: boolean, phone: boolean]][] = [
    ['users', '1', {}, true, true],
    ['conversations', 'ch', {}, true, true],
    ['messages', 'new', { created_at: now - 13 * dayMs }, true, true],
    ['messages', 'old', { created_at: now - 15 * dayMs }, true, false],
    ['messages', 'gone', null, true, true],
    ['tasks', 'open', { status: 'waiting', updated_at: 1 }, true, true],
    ['tasks', 'done', { status: 'done', updated_at: 1 }, true, false],
    ['knowledge', 'kn', {}, true, false],
    ['calendar_events', 'cev', {}, true, false],
    ['reads', 'ch', {}, true, true],
    ['blocks', 'ch:0', {}, true, false],
    ['words', 'a1', {}, true, false],
    ['record', `${mara}/ch/1`, {}, true, false],
    ['secrets', 'sec', {}, true, false],
    ['settings', 'profile', {}, true, false],
    ['tabs', 'global', {}, true, false],
    ['home', `${mara}:notes`, {}, true, false],
    ['browser', ben, {}, false, false],
    ['unheard-of', '1', {}, false, false],
  ];
  for (const [k, id, s, ...goes] of cases) {
    const unit = { k, id, v: '1.1.5', at: now, s };
    const got = [laptop, phone].map((device) => gates.outgoing(unit, device) !== undefined);
    expect({ k, id, goes: got }).toEqual({ k, id, goes });
  }
  const line = (device: number) => ({ k: 'messages', id: 'm', v: `1.${device}.5`, at: now, s: {} });
  expect(gates.incoming(line(phone.device), phone)).toEqual({ wire: line(phone.device) });
  expect(gates.incoming(line(laptop.device), phone), 'a phone speaks for another device').toBeUndefined();
});

test('another CEO has the owner’s records on a PC, and on a phone what the page shows them', async () => {
  const { services, mara, chat, say } = await testCompany();
  services.sync.records = new SyncRecords(services, syncKinds(services));
  const gates = new CompanyGates(services);
  const carl = services.people.save({ name: 'Carl', role: 'ceo' }).id;
  services.clock.advance(1000);
  const user = services.numbers.userOf(carl)?.n;
  const [pc, phone] = [{ id: 'Carls PC' }, { id: 'Carls phone', kind: 'phone' as const }].map(({ id, ...more }) => {
    services.pcs.store.upsert(testDevice(id, { user, pairedAt: services.clock.now(), ...more }));
    return { id, device: services.numbers.deviceByRef(id)!.n, user: user ?? 0 };
  });
  const [open, secret] = [chat([mara]), services.chats.create({ title: 'Mine', agentIds: [], createdBy: humanId }).id];
  services.chats.update(secret, { settings: { direct: true } }, humanId);
  const lines = [open, secret].map((chatId) => say(chatId, 'Hello').id);
  const got = [pc, phone].map((device) =>
    lines.map((id) => {
      const s = services.sync.records.kind('messages')?.read(id) as JsonObject;
      return device && gates.outgoing({ k: 'messages', id, v: '1.1.900', at: 1, s }, device)?.s?.author_id;
    }),
  );
  expect(got).toEqual([
    ['human', 'human'],
    ['owner', undefined],
  ]);
  const goes = (k: string) => pc && gates.outgoing({ k, id: open, v: '1.1.900', at: 1, s: {} }, pc) !== undefined;
  // What Carl reads and plans there is his.
  expect(['tasks', 'reads', 'calendar_events', 'tabs'].map(goes)).toEqual([true, false, false, false]);
});

test('a colleague’s phone has the company room by a name of its own, and writes there by that', async () => {
  const { services, ann, say } = await testCompany();
  services.sync.records = new SyncRecords(services, syncKinds(services));
  services.chats.setMembers(companyRoomId, { add: [ann] }, humanId);
  services.clock.advance(1000);
  const user = services.numbers.userOf(ann)?.n ?? 0;
  services.pcs.store.upsert(testDevice('Phone', { user, kind: 'phone', pairedAt: services.clock.now() }));
  const phone = { id: 'Phone', device: services.numbers.deviceByRef('Phone')!.n, user };
  const { createdAt } = say(companyRoomId, 'Hello');
  const s = services.sync.records.kind('conversations')?.read(companyRoomId) as JsonObject;
  const unit = { k: 'conversations', id: companyRoomId, v: '1.1.900', at: 1, s };
  const room = new CompanyGates(services).outgoing(unit, phone);
  expect(room).toMatchObject({ id: expect.not.stringMatching(companyRoomId), s: { last_message_at: createdAt } });

  const asked = { conversationId: room?.id, body: 'Hi' };
  const line = await callMethod(
    services,
    'messages.send',
    asked,
    callers.colleague(ann, 'member', { deviceId: 'Phone' }),
  );
  expect(line.conversationId).toBe(room?.id);
  expect(services.chats.message(line.id)).toMatchObject({ conversationId: companyRoomId });
});
