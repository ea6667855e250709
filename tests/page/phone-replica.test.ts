import { expect, test } from 'vitest';
import { keepIdMove } from '../../runtime/numbers/restamp/id-moves.ts';
import { seriousProblems } from './accessibility.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { PhoneApp, unitsOf, type WireUnit } from './phone-app.ts';

const claim = (units: WireUnit[]) => ({ '1.1': units.length });

/** A phone that its PC has brought up to date, opened again without a link. */
async function syncedPhone() {
  const runtime = await launchSetUpRuntime();
  const { chatId, agentId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  for (let n = 1; n <= 70; n++) await runtime.call('messages.send', { conversationId: chatId, body: `line ${n}` });
  const phone = await PhoneApp.open(runtime);
  await phone.page.locator('.chat-row').first().waitFor();
  const units = unitsOf(runtime);
  expect(await phone.ask('sync.have')).toMatchObject({ result: { seen: {}, all: {} } });
  expect(await phone.ask('sync.units', { units, seen: claim(units) })).toMatchObject({
    result: { seen: claim(units) },
  });
  await phone.link(false);
  await phone.page.reload();
  return { runtime, chatId, agentId, phone, units, chat: new ChatPage(phone.page) };
}

test('a phone opens without a link, is read there, and catches up; each line stands there once', async () => {
  const { runtime, phone, chat, chatId, agentId, units } = await syncedPhone();
  const row = phone.page.locator('.chat-row').first();
  await row.getByText('line 70').waitFor();
  await phone.page.evaluate((id) => (location.hash = `/chat/${id}`), chatId);
  await chat.loaded();
  await expect.poll(async () => (await chat.settled()).at(-1)).toBe('line 70');
  await phone.page.reload();
  await expect.poll(async () => (await chat.settled()).slice(-2)).toEqual(['line 69', 'line 70']);
  await phone.page.getByRole('button', { name: 'Back' }).tap();

  await phone.link(true);
  await expect.poll(() => phone.sent('settings.get')).toHaveLength(1);
  await runtime.call('messages.send', { conversationId: chatId, body: 'by the PC alone' });
  const last = units.findLast(({ k, s }) => k === 'messages' && s?.body === 'line 70');
  const byAgent = { author_id: agentId, author_kind: 'agent', created_at: Date.now() };
  const news = ['first', 'second'].map((id, n) => {
    return { ...last, id, v: `1.1.${1000 + n}`, at: Date.now(), s: { ...last?.s, ...byAgent, id, body: `${id} news` } };
  });
  await phone.ask('sync.units', { units: news, seen: { '1.1': 1001 } });
  await row.getByText('second news').waitFor();
  await row.getByText('2', { exact: true }).waitFor();

  await phone.link(false);
  await row.tap();
  await chat.loaded();
  await expect.poll(async () => (await chat.texts('.agent')).at(-1)).toBe('second news');
  expect(await phone.sent('chats.markRead')).toEqual([]);
  await phone.link(true);
  const mark = { params: { id: chatId, messageId: 'second' } };
  await expect.poll(() => phone.sent('chats.markRead')).toMatchObject([mark]);
  await chat.field.fill('answered');
  await phone.page.getByRole('button', { name: 'Send', exact: true }).tap();
  await expect.poll(async () => (await chat.settled()).at(-1)).toBe('answered');
  const topics = (await phone.sent('events.subscribe')).flatMap(
    ({ params }) => (params as { topics: string[] }).topics,
  );
  expect(new Set(topics.filter((topic) => topic.startsWith('chat:')))).toEqual(new Set([`chat:${chatId}`]));
  const synced = unitsOf(runtime, 2000).filter(({ k }) => k === 'messages');
  await phone.ask('sync.units', { units: synced });
  await expect.poll(async () => (await chat.settled()).slice(-3)).toEqual(['line 70', 'by the PC alone', 'answered']);
  expect(await phone.sent('chats.list')).toEqual([]);
  expect(await phone.sent('messages.list')).toEqual([]);
  await phone.page.getByRole('button', { name: 'Back' }).tap();
  await row.getByText('answered').waitFor();
  expect(await row.getByText('2', { exact: true }).count()).toBe(0);
});

/** The keys of what the page keeps in its database. */
function keptKeys({ page }: PhoneApp): Promise<string[]> {
  return page.evaluate(async () => {
    const done = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve) => (request.onsuccess = () => resolve(request.result)));
    const database = await done(indexedDB.open('ostrel-pwa'));
    const keys = await done(database.transaction('kv').objectStore('kv').getAllKeys());
    database.close();
    return keys.map(String);
  });
}

test('a phone that the company has removed keeps nothing of it, and can go to another', async () => {
  const { phone, chat } = await syncedPhone();
  await phone.page.locator('.chat-row').first().tap();
  await chat.field.fill('unsent');
  await phone.page.getByRole('button', { name: 'Send', exact: true }).tap();
  await expect.poll(() => chat.texts('.waiting')).toEqual(['unsent']);
  expect(await keptKeys(phone)).toEqual(expect.arrayContaining(['units.seen', expect.stringMatching(/^chat:/)]));
  await phone.tell({
    t: 'companies',
    list: [
      { id: 'own', name: 'Acme', current: true },
      { id: 'b', name: 'Bolt' },
    ],
  });
  await phone.link(false, 4403);
  await phone.page.getByText('This phone was removed.').waitFor();
  await expect.poll(() => keptKeys(phone)).toEqual([]);
  expect(await seriousProblems(phone.page)).toEqual([]);
  await phone.page.getByRole('button', { name: 'Bolt' }).tap();
  await phone.page.getByRole('button', { name: 'Forget this company' }).tap();
  expect([await phone.posted('switch'), await phone.posted('forget')]).toMatchObject([[{ id: 'b' }], [{}]]);
});

test('when ids have moved meanwhile, the replica is begun afresh', async () => {
  const { runtime, phone, units } = await syncedPhone();
  const row = phone.page.locator('.chat-row').first();
  await row.waitFor();
  runtime.withData((db) => keepIdMove(db, { users: new Map([[8, 9]]), devices: new Map() }));
  await phone.link(true);
  await expect.poll(() => keptKeys(phone)).not.toContain('units.seen');
  await expect.poll(() => phone.sent('chats.list')).toHaveLength(1);
  await row.getByText('line 70').waitFor();
  expect(await phone.ask('sync.have')).toMatchObject({ result: { seen: {} } });
  await phone.ask('sync.units', { units, seen: claim(units) });
  await phone.page.reload();
  await row.getByText('line 70').waitFor();
  await expect.poll(() => phone.sent('settings.get')).toHaveLength(1);
  expect(await phone.sent('chats.list')).toEqual([]);
});
