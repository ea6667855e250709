import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openAgentPages } from './agent-pages.ts';
import { launchSetUpRuntime } from './chat-page.ts';
import { fence, openScriptedChat, uiFences } from './scripted-chat.ts';
import { openTasks } from './tasks-page.ts';

const many = <T>(count: number, make: (n: number) => T) => Array.from({ length: count }, (_, n) => make(n + 1));

test('what people give in an answer or a mini-app reaches the agent whole', async () => {
  const { page, chat, runtime, chatId, agentWrites, told } = await openScriptedChat();
  await agentWrites(
    uiFences(
      { type: 'upload', label: 'The photos' },
      { type: 'form', fields: [{ name: 'story', label: 'Story', kind: 'longtext' }] },
    ) + fence('app title="Guests"', '<p>Who comes?</p>'),
  );
  const ask = (name: string) => page.getByRole('region', { name, exact: true });
  const files = many(30, (n) => ({ name: `p${n}.txt`, mimeType: 'text/plain', buffer: Buffer.from(`No. ${n}`) }));
  await ask('upload').locator('input').setInputFiles(files);
  await ask('upload').getByRole('button', { name: 'Remove p30.txt' }).waitFor();
  await ask('upload').getByRole('button', { name: 'Send' }).click();
  await expect.poll(told).toContain('p30.txt');
  const story = many(900, (n) => `sentence ${n}.`).join(' ');
  await page.getByLabel('Story').fill(story);
  await ask('form').getByRole('button', { name: 'Send' }).click();
  await expect.poll(told).toContain(story);
  const lines = await runtime.call('messages.list', { conversationId: chatId });
  expect(lines.map(({ attachments }) => attachments.length)).toContain(30);

  const stage = page.locator('.mini-app .stage iframe.ready');
  const app = (await (await stage.elementHandle())!.contentFrame())!;
  await app.evaluate('ot.ready');
  const guests = many(30, (n) => ({ guest: `Guest ${n}`, wish: `wish ${n} `.repeat(20).trim() }));
  await app.evaluate(`ot.send('guests', ${JSON.stringify(guests)})`);
  await expect.poll(told).toContain(JSON.stringify(guests));
  await app.evaluate('ot.state.set("x".repeat(70_000)).catch(() => {})');
  await chat.log.getByText("What you last wrote in this one is more, and isn't kept.").waitFor();
  await app.evaluate('new Promise((done) => setTimeout(done, 1100)).then(() => ot.state.set("short"))');
  await chat.log.getByText("isn't kept").waitFor({ state: 'detached' });
});

test('"From you" keeps a text that is too long, says so, and saves it once it fits', async () => {
  const { runtime, page, link, agentId } = await openAgentPages();
  const field = page.getByRole('textbox', { name: 'From you' });
  const text = many(500, (n) => `rule ${n}.`).join(' ');
  await field.fill(text);
  await field.blur();
  await page.getByText(`${text.length - 4000} characters too long`).waitFor();
  expect(await field.inputValue()).toBe(text);
  expect(link.sent('agents.setHuman')).toEqual([]);
  await field.fill(text.slice(0, 4000));
  await field.blur();
  const stored = async () => (await runtime.call('agents.core', { agentId })).human;
  await expect.poll(stored).toBe(text.slice(0, 4000).trim());
});

test('an agent hears what its message leaves out', async () => {
  const { runtime, chat, chatId, model, say, agentWrites, told } = await openScriptedChat();
  await agentWrites(uiFences({ type: 'choice', question: 'Which day?', options: many(12, (n) => `${n} May`) }));
  await chat.log.getByRole('button', { name: '8 May' }).waitFor();
  await chat.log.getByText('Only 8 of 12 options are shown.').waitFor();
  await agentWrites('I see.');
  await expect.poll(told).toContain('only 8 of 12 options are shown: a form with a select field takes them all');

  const workspace = join(runtime.data, 'workspace');
  mkdirSync(join(workspace, 'plans'));
  const names = many(22, (n) => `plans/${n}.txt`);
  for (const name of names) writeFileSync(join(workspace, name), name);
  model.reply(`<chat to="${chatId}" files="${names.slice(0, 15).join(', ')}">Fifteen plans</chat>`);
  await say('Send me the plans.');
  const sent = async () =>
    (await runtime.call('messages.list', { conversationId: chatId })).find(({ body }) => body === 'Fifteen plans');
  await expect.poll(async () => (await sent())?.attachments.length).toBe(15);
});

test('a pasted list becomes as many tasks, and what is too long stays in its field', async () => {
  const runtime = await launchSetUpRuntime();
  const { page, view: tasks } = await openTasks(runtime, {});
  const list = many(120, (n) => `Call customer number ${n} about the offer of last week`);
  await tasks.field.fill(list.join('\n'));
  await tasks.button('Give').click();
  await expect.poll(() => tasks.field.inputValue()).toBe('');
  const { length } = await runtime.call('tasks.list', { limit: 1000 });
  expect(length).toBe(list.length);

  await tasks.field.fill('x'.repeat(50_012));
  await page.getByText('12 characters too long').waitFor();
  expect(await tasks.button('Give').isDisabled()).toBe(true);
  expect((await tasks.field.inputValue()).length).toBe(50_012);
});
