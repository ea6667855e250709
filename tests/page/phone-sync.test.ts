import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { dayMs } from '../../common/time/durations.ts';
import { company, join } from '../devices/danas-company.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { newProfile, openPage, phoneScreen } from './browser.ts';
import { ChatPage, firstChat, storedBodies } from './chat-page.ts';
import { PhoneApp } from './phone-app.ts';

/** The PC knows what the phone has of its records. */
function isFilled(home: RuntimeProcess, phoneId: string): boolean {
  const sql = 'SELECT 1 FROM sync_seen WHERE device IN (SELECT n FROM devices WHERE id = ?)';
  return home.withData((db) => db.all(sql, [phoneId])).length > 0;
}

test('a phone that its PC has filled is read and written without a link, and each line arrives once', async () => {
  const { home, phone } = await company();
  const { chatId, agentId } = await firstChat(home);
  await home.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  await home.call('messages.send', { conversationId: chatId, body: 'Before the trip' });
  const pixel = phone();
  await join(home, pixel, 1);
  const app = await PhoneApp.open(home, `/chat/${chatId}`, phoneScreen, () => pixel.dial());
  const chat = new ChatPage(app.page);
  await chat.loaded();
  await expect.poll(() => isFilled(home, pixel.id)).toBe(true);

  await app.link(false);
  await app.page.reload();
  await chat.loaded();
  await expect.poll(() => chat.settled()).toEqual(['Before the trip']);
  for (const text of ['From the train', 'Nearly there']) {
    await chat.field.fill(text);
    await app.page.locator('button.send').tap();
  }
  await expect.poll(() => chat.texts('.human')).toHaveLength(3);
  await home.call('messages.send', { conversationId: chatId, body: 'At home meanwhile' });
  expect(await storedBodies(home, chatId)).toEqual(['Before the trip', 'At home meanwhile']);

  await app.link(true);
  await expect.poll(() => chat.settled()).toHaveLength(4);
  await expect.poll(() => storedBodies(home, chatId)).toHaveLength(4);
  await app.page.reload();
  await chat.loaded();
  await expect.poll(() => chat.settled()).toHaveLength(4);
  expect((await storedBodies(home, chatId)).toSorted()).toEqual([
    'At home meanwhile',
    'Before the trip',
    'From the train',
    'Nearly there',
  ]);

  await home.call('agents.update', { id: agentId, patch: { status: 'idle' } });
  await chat.field.fill('Are you there?');
  await app.page.locator('button.send').tap();
  const answers = async () => (await chat.texts('.agent')).filter((text) => text.includes('Are you there?'));
  await expect.poll(answers).toHaveLength(1);
  expect(home.problems()).toEqual([]);
});

test('cut off, a phone shows the same chats, unread counts and people as the page of its PC', async () => {
  const { home, phone } = await company();
  const { chatId, agentId } = await firstChat(home);
  const [ben, ida] = await Promise.all(['Ben', 'Ida'].map((name) => home.call('agents.create', { name })));
  const untitled = await home.call('chats.create', { agentIds: [ben!.id, ida!.id] });
  const unread = async () => (await home.call('chats.list')).filter((chat) => chat.unread > 0);
  await home.call('messages.send', { conversationId: chatId, body: 'Good morning' });
  // The team stands by who was talked with last.
  await expect.poll(unread).toHaveLength(1);
  await home.call('messages.send', { conversationId: untitled.id, body: '@Ben Good morning' });
  const done = await home.call('tasks.create', { title: 'Sort the old bills', to: agentId });
  await home.call('chats.thread', { taskId: done.id });
  await home.call('tasks.finish', { id: done.id });
  const longAgo = Date.now() - 20 * dayMs;
  home.withData((db) =>
    db.run('UPDATE tasks SET updated_at = ?, completed_at = ? WHERE id = ?', [longAgo, longAgo, done.id]),
  );
  const atPc = await openPage(home, { route: '/chats', profile: await newProfile(phoneScreen) });
  await expect.poll(unread).toHaveLength(2);

  const pixel = phone();
  await join(home, pixel, 1);
  const app = await PhoneApp.open(home, '/chats', phoneScreen, () => pixel.dial());
  await expect.poll(() => isFilled(home, pixel.id)).toBe(true);
  await app.link(false);
  await app.page.reload();
  for (const [route, rows, count] of [
    ['/chats', '.chat-row', 4],
    ['/team', '.team-row-name', 4],
  ] as const) {
    const shown = async (page: Page) => {
      await page.evaluate((to) => (location.hash = to), route);
      await expect.poll(() => page.locator(rows).count()).toBe(count);
      return page.locator(rows).allInnerTexts();
    };
    expect(await shown(app.page)).toEqual(await shown(atPc));
  }
});
