import { expect, test } from 'vitest';
import { systemId } from '../../common/ids.ts';
import { turnModels } from '../../common/models/helper-speech-models.ts';
import { heldStatus } from '../../common/org/line-waits.ts';
import { sampleLine } from '../support/sample-line.ts';
import { letHear, plantModel, voiceModel } from '../support/speech-models.ts';
import { focusedName, openPage, pressKeys } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime, openFirstChat } from './chat-page.ts';
import { listenIn } from './heard.ts';
import { say, silence, speakingProfile } from './microphone.ts';
import { uiFences } from './scripted-chat.ts';

test('a screen reader says an answer once, when it is finished, and a new question, but no old lines', async () => {
  const { runtime, chatId, agentId, profile, link, page, chat } = await openFirstChat({ paused: true });
  for (const body of ['one', 'two']) await runtime.call('messages.send', { conversationId: chatId, body });
  const heard = await listenIn(profile);
  await page.reload();
  await chat.log.getByText('two').waitFor();
  await expect.poll(() => page.title()).toMatch(/^Manager – Tamsel/);

  const answer = { conversationId: chatId, authorId: agentId };
  const words = ['It', 'is', 'due', 'on', 'Monday.'];
  for (const count of words.keys()) {
    const body = words.slice(0, count + 1).join(' ');
    link.push('message.updated', sampleLine(9, { ...answer, body, state: 'streaming' }));
    await chat.log.getByText(body, { exact: true }).waitFor();
  }
  const asked = uiFences({ type: 'choice', question: 'Shall I pay?', options: ['Yes', 'No'], todo: false });
  link.push('message.updated', sampleLine(9, { ...answer, body: `It is due on **Monday**.\n\n${asked}` }));
  // A busy machine may lose the link, and says so.
  const lines = async () => (await heard(page)).filter((text) => /\b(due|one|two)\b/.test(text));
  await expect.poll(lines).toEqual(['Manager: It is due on Monday . Shall I pay? Yes. No']);
  const held = { type: heldStatus, text: 'Manager cannot answer yet.' } as const;
  const status = { kind: 'status', silent: true, body: held.text, meta: { status: held } } as const;
  link.push('message.created', sampleLine(10, { ...status, conversationId: chatId, authorId: systemId }));
  await expect.poll(async () => (await heard(page)).at(-1)).toBe('Tamsel: Manager cannot answer yet.');

  await page.evaluate(() => location.assign('#/tasks'));
  await page.getByRole('region', { name: 'Needs you' }).waitFor();
  await runtime.call('settings.update', { security: { mode: 'secure' } });
  await runtime.call('agents.update', { id: agentId, patch: { status: 'idle' } });
  const order = '[[tool:shell.exec {"command":"touch /srv/x"}]]';
  await runtime.call('messages.send', { conversationId: chatId, body: order });
  await page.getByRole('button', { name: /^Allow once/ }).waitFor();
  await expect.poll(async () => (await heard(page)).at(-1)).toMatch(/ asks: Manager wants to run a command$/);
});

test('a download is told of once, and not at each percent', async () => {
  const { profile, link, page, chat } = await openFirstChat({ paused: true });
  const heard = await listenIn(profile);
  await page.reload();
  await chat.loaded();
  const pull = { id: voiceModel, auto: true, state: 'downloading', total: 100 };
  for (const done of [30, 31, 32]) {
    link.push('voice.pull', { ...pull, done });
    await page.getByText(`Downloading the local voice · ${done} %`).waitFor();
  }
  const lines = (await heard(page)).filter((text) => /voice|%/.test(text));
  expect(lines).toEqual([expect.stringMatching(/^Downloading the local voice · 30 %/)]);
});

test('by keyboard: Tab finds older questions, arrows leave any button, and a row that is done hands on', async () => {
  const { runtime, chatId, agentId, link, page, chat } = await openFirstChat({ paused: true });
  const ask = (question: string) => uiFences({ type: 'choice', question, options: ['Yes'], todo: false });
  for (const [index, body] of [ask('Tea?'), 'Plain', ask('Milk?'), 'The last'].entries())
    link.push('message.created', sampleLine(index + 1, { conversationId: chatId, authorId: agentId, body }));
  await chat.log.getByRole('button', { name: 'Yes' }).nth(1).waitFor();
  const row = () => page.locator('article:focus-within .message-body').innerText();

  await page.getByRole('region', { name: 'Messages' }).focus();
  await pressKeys(page, 'Tab');
  expect(await row()).toContain('Tea?');
  await chat.log.getByRole('button', { name: 'More' }).first().focus();
  await pressKeys(page, 'Tab');
  expect(await row()).toContain('Milk?');
  await chat.log.getByRole('button', { name: 'Yes' }).nth(1).focus();
  await pressKeys(page, 'ArrowUp');
  expect(await row()).toBe('Plain');

  for (const title of ['Eggs', 'Bread']) await runtime.call('tasks.create', { title, to: 'me' });
  await page.evaluate(() => location.assign('#/tasks'));
  await page.getByRole('button', { name: 'Done: Eggs' }).press('Enter');
  await expect.poll(() => focusedName(page)).toBe('Bread');
  await page.getByRole('button', { name: 'Done: Bread' }).press('Enter');
  await expect.poll(() => page.locator('h2:focus').count()).toBe(1);
});

test('a call takes the focus and gives it back, and a screen reader is silent in it', async () => {
  const runtime = await launchSetUpRuntime();
  for (const model of turnModels) plantModel(runtime.data, model);
  await letHear(runtime);
  say(silence(1));
  const profile = await speakingProfile();
  const heard = await listenIn(profile);
  const { chatId } = await firstChat(runtime);
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
  await new ChatPage(page).loaded();
  await page.getByRole('button', { name: 'Call', exact: true }).press('Enter');
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Call / })
    .press('Enter');
  await expect.poll(() => focusedName(page)).toBe('Call in Manager');

  await runtime.call('messages.send', { conversationId: chatId, body: 'Are you there?' });
  await page.locator('article.agent').waitFor();
  await page
    .getByRole('log')
    .getByText(/ · 0:0[3-9]/)
    .waitFor();
  // Neither the clock nor the answer, which the voice says.
  expect((await heard(page)).join('\n')).not.toMatch(/0:0|Manager/);
  await page.getByRole('button', { name: 'End call' }).press('Enter');
  await expect.poll(() => focusedName(page)).toBe('Manager');
});
