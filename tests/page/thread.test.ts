import { expect, test } from 'vitest';
import { crashAndRestart, launchRuntime } from '../support/runtime.ts';
import { desktopWindow, newProfile, openPage, phoneScreen, signInAddress } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime, openFirstChat, storedBodies } from './chat-page.ts';

test.each([
  { on: 'a desktop', screen: desktopWindow },
  { on: 'a phone', screen: phoneScreen },
])('on $on the person opens the first agent’s chat, writes, and the answer appears', async ({ screen }) => {
  const runtime = await launchSetUpRuntime();
  const { chatId, agentId } = await firstChat(runtime);
  const { name } = await runtime.call('agents.get', { id: agentId });
  const page = await openPage(runtime, { route: '/chats', profile: await newProfile(screen) });
  const chat = new ChatPage(page);

  await page.locator('.chat-row', { hasText: name }).click();
  await chat.field.pressSequentially('Good morning');
  await page.getByRole('button', { name: 'Send', exact: true }).dblclick();
  await expect.poll(() => chat.texts('.agent')).toContainEqual(expect.stringMatching(/^Echo: .*Good morning/s));
  expect(await chat.texts('.human')).toEqual(['Good morning']);
  expect(await storedBodies(runtime, chatId)).toEqual(['Good morning']);
  await page.getByRole('img', { name: /^Seen/ }).waitFor();

  if (screen === phoneScreen) await page.getByRole('button', { name: 'Back' }).click();
  await page.locator('.chat-row', { hasText: 'Echo: ' }).waitFor();
  expect(runtime.problems()).toEqual([]);
});

test('an answer in a chat that is not open counts as unread until the person opens it', async () => {
  const { runtime, agentId, page } = await openFirstChat();
  const { id } = await runtime.call('chats.create', {
    title: 'Launch',
    agentIds: [agentId],
    firstMessage: 'Ready?',
  });
  const row = page.locator('.chat-row', { hasText: 'Launch' });
  await row.getByRole('img', { name: '1 unread' }).waitFor();

  await row.click();
  await page.getByRole('separator', { name: '1 new message' }).waitFor({ state: 'attached' });
  await row.getByRole('img', { name: '1 unread' }).waitFor({ state: 'detached' });
  expect((await runtime.call('chats.get', { id })).unread).toBe(0);
});

test('the person sees the agent at work, also after a reload, stops it and lets it try again', async () => {
  const { runtime, page, chat } = await openFirstChat();
  const bar = page.getByRole('status', { name: 'Working now' });
  await chat.send('Take your time [[hang:shell]]');
  await bar.waitFor();
  await page.reload();
  await bar.getByRole('button', { name: /^Stop / }).click();
  await bar.waitFor({ state: 'detached' });
  expect(await runtime.call('agents.activity')).toEqual([]);

  await chat.log.getByRole('button', { name: 'Retry' }).click();
  // The fake engine's session has the stopped line already, so it echoes only the request.
  await expect.poll(() => chat.texts('.agent')).toContainEqual(expect.stringContaining('asked me to try again'));
});

test('killed in the middle of an answer and started again, the runtime answers, and nothing is doubled', async () => {
  const { runtime: killed, chatId, page, chat } = await openFirstChat();
  const line = 'Carry on [[hang:shell]]';
  await chat.send(line);
  await page.getByRole('status', { name: 'Working now' }).getByText('Running').waitFor();

  const runtime = await crashAndRestart(killed);
  await page.goto(signInAddress(runtime));
  await expect.poll(() => chat.texts('.agent')).toEqual([expect.stringContaining('Carry on')]);
  await page.getByRole('status', { name: 'Working now' }).waitFor({ state: 'detached' });
  expect(await chat.texts('.human')).toEqual([line]);
  expect(await storedBodies(runtime, chatId, 'agent')).toHaveLength(1);
});

test('the answer appears as it is written, in one row', async () => {
  const runtime = await launchRuntime({ env: { OSTREL_FAKE_PACE_MS: '200' } });
  const { chatId } = await firstChat(runtime);
  const chat = new ChatPage(await openPage(runtime, { route: `/chat/${chatId}` }));
  await chat.send(`${'One more word. '.repeat(60)}The end.`);

  await expect.poll(() => chat.texts('.agent')).toEqual([expect.stringMatching(/^Echo: (?!.*The end).*One more/s)]);
  await expect.poll(() => chat.texts('.agent')).toEqual([expect.stringMatching(/The end\.$/)]);
});
