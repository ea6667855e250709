import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { desktopWindow, newProfile, openPage } from '../../page/browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from '../../page/chat-page.ts';
import { pushesInto } from '../../page/deliver-push.ts';
import { startPushService } from './push-service.ts';

test('a subscribed browser is told of an answer and of its reading, until its subscription has ended', async () => {
  const service = await startPushService();
  const runtime = await launchSetUpRuntime({ env: { TAMSEL_PUSH_SERVICES: service.url } });
  await runtime.call('settings.update', { notifications: { pushFor: ['reply'] } });
  const { chatId } = await firstChat(runtime);
  const { vapidPublicKey } = await runtime.call('pwa.pushConfig', {});
  const { subscription, messages, expire } = await service.subscribe(vapidPublicKey);
  await runtime.call('pwa.pushSubscribe', { subscription });
  const { endpoint } = subscription;
  const isSubscribed = async () => (await runtime.call('pwa.pushConfig', { endpoint })).subscribed;
  expect(await isSubscribed()).toBe(true);
  const told = async () => (await messages()).map((text) => JSON.parse(text));

  await runtime.call('messages.send', { conversationId: chatId, body: 'Grüße' });
  const target = { url: `/#/chat/${chatId}`, tag: `chat:${chatId}` };
  await expect.poll(told).toEqual([expect.objectContaining({ kind: 'reply', ...target })]);
  const screen = { ...desktopWindow, serviceWorkers: 'allow' as const, permissions: ['notifications'] };
  const page = await openPage(runtime, { route: '/tasks', profile: await newProfile(screen) });
  const push = await pushesInto(page);
  const [answer = ''] = await messages();
  await push(answer);
  const shown = () =>
    page.evaluate(async () => {
      const notices = await (await navigator.serviceWorker.ready).getNotifications();
      return notices.map(({ title, body, tag }) => ({ title, body, tag }));
    });
  const { title, body, tag } = JSON.parse(answer);
  await expect.poll(shown).toEqual([{ title, body, tag }]);

  const { lastSeq } = await runtime.call('chats.get', { id: chatId });
  await runtime.call('chats.markRead', { id: chatId, seq: lastSeq });
  await expect.poll(told).toContainEqual(expect.objectContaining({ clear: target.tag, silent: true }));

  await expire();
  // The same chat is not pushed again at once.
  const { id: memberId } = await runtime.call('agents.create', { name: 'Mara' });
  const other = await runtime.call('chats.direct', { memberId });
  await runtime.call('messages.send', { conversationId: other.id, body: 'Hello' });
  await expect.poll(isSubscribed).toBe(false);
  expect(runtime.problems()).toEqual([]);
});

test('a notice stays on the phone while the PC shows its chat to nobody', async () => {
  const service = await startPushService();
  const runtime = await launchSetUpRuntime({ env: { TAMSEL_PUSH_SERVICES: service.url } });
  await runtime.call('settings.update', { notifications: { pushFor: ['reply'] } });
  const { chatId } = await firstChat(runtime);
  const { vapidPublicKey } = await runtime.call('pwa.pushConfig', {});
  const { subscription, messages } = await service.subscribe(vapidPublicKey);
  await runtime.call('pwa.pushSubscribe', { subscription });
  const pc = await openPage(runtime, { route: `/chat/${chatId}` });
  await new ChatPage(pc).loaded();
  await pc.clock.setSystemTime(Date.now() + 3 * minuteMs);

  await runtime.call('messages.send', { conversationId: chatId, body: 'The landlord needs your yes by nine' });
  await pc.locator('article.agent', { hasText: 'yes by nine' }).waitFor();
  const told = async () => (await messages()).map((text) => JSON.parse(text).clear ?? JSON.parse(text).kind);
  await expect.poll(told).toEqual(['reply']);
  await delay(secondMs);
  expect(await told()).toEqual(['reply']);
  await pc.mouse.move(300, 300);
  await expect.poll(told).toEqual(['reply', `chat:${chatId}`]);
});
