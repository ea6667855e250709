import { expect, test } from 'vitest';
import { openAgentPages } from './agent-pages.ts';
import { openPage, pressKeys } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';
import { mouse } from './hands.ts';
import { choose } from './models-page.ts';

const words = 'Not a name, but a whole sentence.';

test.each([
  { at: '/settings/scheduled', opener: 'New message', field: 'Text' },
  { at: '/settings/skills', opener: 'New skill', field: 'What it is for and when to read it' },
])('what was written in "$opener" waits there, until it is given up', async ({ at, opener, field }) => {
  const { page, open, button } = await openAgentPages();
  const dialog = page.getByRole('dialog');
  const text = () => dialog.getByRole('textbox', { name: field });
  const says = () => expect.poll(() => text().inputValue()).toBe(words);
  await open(at);
  await button(opener).click();
  await text().fill(words);

  const again = async () => {
    await dialog.waitFor({ state: 'hidden' });
    await mouse.press(button(opener));
    await says();
  };
  await page.mouse.click(5, 400);
  await again();
  await pressKeys(page, 'Escape');
  await again();
  await page.reload();
  await again();
  await button('Cancel').click();
  await dialog.waitFor({ state: 'hidden' });
  await mouse.press(button(opener));
  expect(await text().inputValue()).toBe('');
});

test('words that wait keep what they are for: a message its chat, a new secret its name', async () => {
  const { page, runtime, open, button, agentId } = await openAgentPages();
  await runtime.call('chats.create', { title: 'Garden', agentIds: [agentId] });
  await open('/settings/scheduled');
  const chat = page.getByRole('dialog').getByRole('combobox', { name: 'Chat' });
  await button('New message').click();
  await choose(page, 'Chat', 'Garden');
  await page.getByRole('textbox', { name: 'Text' }).fill(words);
  await pressKeys(page, 'Escape');
  await mouse.press(button('New message'));
  await expect.poll(() => chat.innerText()).toContain('Garden');

  await open('/settings/secrets');
  const adds = button('Login, card or fields…');
  const texts = () => page.getByRole('form', { name: 'New secret' }).getByRole('textbox');
  await adds.click();
  await texts().nth(0).fill('Router');
  await texts().nth(1).fill(words);
  await page.reload();
  await adds.click();
  expect([await texts().nth(0).inputValue(), await texts().nth(1).inputValue()]).toEqual(['Router', words]);
});

test('a dialog that keeps no draft asks before it takes words along, however often it is left', async () => {
  const { page, open, button } = await openAgentPages();
  await open('/settings/apps');
  await button('Paste JSON').click();
  const text = page.getByRole('dialog', { name: 'Paste JSON' }).getByRole('textbox');
  await text.fill('{"mcpServers": {}}');
  const question = page.getByRole('dialog', { name: 'Discard what you wrote?' });
  for (const leave of ['Escape', 'Escape', 'a press beside it']) {
    if (leave === 'Escape') await pressKeys(page, leave);
    else await page.mouse.click(5, 400);
    await question.waitFor();
    await pressKeys(page, 'Escape');
    await question.waitFor({ state: 'hidden' });
    expect(await text.inputValue()).toBe('{"mcpServers": {}}');
  }
  await pressKeys(page, 'Escape');
  await question.getByRole('button', { name: 'Discard' }).click();
  await text.waitFor({ state: 'detached' });
});

test('what was typed over a stored text outlasts the browser, and no other tab sees it meanwhile', async () => {
  const runtime = await launchSetUpRuntime();
  const [agent] = await runtime.call('agents.list');
  const route = `/team/${agent?.id}`;
  const first = await openPage(runtime, { route });
  const profile = first.context();
  const field = (page = first) => page.getByRole('textbox', { name: 'From you' });
  await field().fill(words);
  const second = await openPage(runtime, { route, profile });
  await field(second).waitFor();
  const copies = () => second.evaluate(() => Object.keys(localStorage).filter((key) => key.startsWith('ot.kept.')));
  await expect.poll(copies).toHaveLength(1);
  expect(await field(second).inputValue()).toBe('');
  // For a moment it still looks whether the first one lets go of them.
  const locks = () =>
    second.evaluate(async () => {
      const { held = [], pending = [] } = await navigator.locks.query();
      return [held, pending].map((list) => list.filter(({ name }) => name?.startsWith('ot.kept.')).length);
    });
  await expect.poll(locks).toEqual([2, 0]);

  // As by a kill: nobody leaves the field.
  await first.close();
  const next = await openPage(runtime, { route, profile });
  await expect.poll(() => field(next).inputValue()).toBe(words);
  await field(next).press('Tab');
  await expect.poll(copies).toEqual([]);
});
