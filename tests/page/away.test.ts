import { expect, test } from 'vitest';
import { minuteMs } from '../../common/time/durations.ts';
import { newProfile, openPage, phoneScreen } from './browser.ts';
import { openFirstChat } from './chat-page.ts';
import { fence, openScriptedChat } from './scripted-chat.ts';

test('what comes while nobody is at the PC stays unread, until the person is back there or reads it on the phone', async () => {
  const { runtime, chatId, page: pc, chat } = await openFirstChat();
  await runtime.call('chats.update', { id: chatId, settings: { notifications: 'all' } });
  const phone = await openPage(runtime, { route: '/chats', profile: await newProfile(phoneScreen) });
  const news = phone.getByLabel('1 unread');
  const toast = pc.locator('[data-notice^=toast]');
  const unread = async () => (await runtime.call('chats.get', { id: chatId })).unread;
  /** The agent echoes it. */
  const hear = async (line: string) => {
    await runtime.call('messages.send', { conversationId: chatId, body: line });
    await expect.poll(async () => (await chat.texts('.agent')).at(-1)).toContain(line);
  };

  await hear('At the desk');
  await expect.poll(unread).toBe(0);

  await pc.clock.setSystemTime(Date.now() + 3 * minuteMs);
  await hear('The landlord needs your yes by nine');
  await toast.waitFor();
  await news.waitFor();
  expect(await unread()).toBe(1);
  await pc.mouse.move(300, 300);
  await expect.poll(unread).toBe(0);
  await toast.waitFor({ state: 'detached' });
  await news.waitFor({ state: 'detached' });

  await pc.clock.setSystemTime(Date.now() + 6 * minuteMs);
  await hear('He called again');
  await news.click();
  await expect.poll(unread).toBe(0);
});

test('whoever plays with a mini-app is there', async () => {
  const { runtime, chatId, page, chat, agentWrites } = await openScriptedChat();
  await agentWrites(fence('app', '<button>Next</button>'));
  const next = page.frameLocator('.mini-app iframe.ready').getByRole('button', { name: 'Next' });
  await next.waitFor();
  await page.clock.setSystemTime(Date.now() + 3 * minuteMs);
  await agentWrites('Your tea is ready.');
  await chat.log.getByText('Your tea is ready.').waitFor();
  const unread = async () => (await runtime.call('chats.get', { id: chatId })).unread;
  expect(await unread()).toBe(1);
  await next.click();
  await expect.poll(unread).toBe(0);
});
