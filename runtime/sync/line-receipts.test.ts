import { expect, test } from 'vitest';
import { callMethod } from '../../tests/support/call-method.ts';
import { addColleague } from '../../tests/support/colleague.ts';
import { insertRows } from '../../tests/support/insert-rows.ts';
import { testDevice } from '../../tests/support/numbered-pc.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { admitColleague, testServer } from '../../tests/support/test-server.ts';
import { SyncUnits } from '../storage/sync-units/sync-units.ts';

test('a receipt names the devices that hold a line, and the members who can see it there', async () => {
  const { services, mara, ben, chat, say } = await testCompany();
  const pia = addColleague(services, { name: 'Pia' }).id;
  const conversationId = chat([mara, ben], { people: [pia] });
  services.pcs.store.upsert(testDevice('Laptop', { personId: pia }));
  services.db.run("UPDATE devices SET n = 9, user_n = ? WHERE id = 'Laptop'", [services.numbers.userOf(pia)!.n]);
  services.db.run("UPDATE agents SET device_id = 'Laptop' WHERE id = ?", [ben]);
  insertRows(services.db, 'sync_seen', { device: 9, src: '1.1', c: 5 });
  services.clock.advance(1);
  const versions = { held: '1.1.5', fresh: '1.1.6', gone: '1.1.4' };
  const [held = '', fresh = '', ...rest] = Object.entries(versions).map(([body, v]) => {
    const { id } = say(conversationId, body);
    new SyncUnits(services.db).put('messages', id, { v, at: 1, gone: body === 'gone', h: '' });
    return id;
  });

  const ids = [held, fresh, ...rest, 'unsynced'];
  expect(await callMethod(services, 'sync.receipts', { conversationId, ids })).toEqual({
    [held]: { on: ['Laptop'], members: services.chats.members(conversationId).map(({ memberId }) => memberId) },
    [fresh]: { on: [], members: ['human', mara] },
  });
  expect(await callMethod(services, 'sync.receipts', { conversationId: 'ch_missing0', ids: ['no id'] })).toEqual({});
});

test('a line has reached a colleague in a browser once their page has it, or as they come back', async () => {
  const { services, chat, say } = await testCompany();
  const { connect } = await testServer(services);
  const { personId, token } = admitColleague(services, 'Eva');
  const conversationId = chat([], { people: [personId] });
  const reached = async (id: string) => {
    const receipts = await callMethod(services, 'sync.receipts', { conversationId, ids: [id] });
    return receipts[id]?.members.includes(personId);
  };
  const write = (body: string, v: string) => {
    services.clock.advance(1000);
    const { id } = say(conversationId, body);
    new SyncUnits(services.db).put('messages', id, { v, at: 1, gone: false, h: '' });
    return id;
  };
  const page = await connect(token);
  await page.subscribe(`chat:${conversationId}`);
  const line = write('Are you there?', '1.1.5');
  await expect.poll(() => reached(line)).toBe(true);

  page.socket.close();
  await page.closed;
  const later = write('And now?', '1.1.6');
  expect(await reached(later)).toBe(false);
  services.clock.advance(1000);
  await (await connect(token)).call('session.info');
  expect(await reached(later)).toBe(true);
});
