import { expect, test } from 'vitest';
import { company, join } from '../devices/danas-company.ts';
import { phoneScreen } from './browser.ts';
import { ChatPage, firstChat, storedBodies } from './chat-page.ts';
import { PhoneApp } from './phone-app.ts';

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
  const filled = () =>
    home.withData((db) =>
      db.all('SELECT 1 FROM sync_seen WHERE device IN (SELECT n FROM devices WHERE id = ?)', [pixel.id]),
    );
  await expect.poll(() => filled().length, { timeout: 20_000 }).toBeGreaterThan(0);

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
