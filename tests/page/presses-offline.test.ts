import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { phoneScreen } from './browser.ts';
import { launchSetUpRuntime, openFirstChat } from './chat-page.ts';
import { openTasks } from './tasks-page.ts';

const smallPhone = { ...phoneScreen, viewport: { width: 360, height: 740 } };

test('what is ticked without a link is done in the end, and undoes nothing that others did meanwhile', async () => {
  const runtime = await launchSetUpRuntime();
  const make = async (title: string, more = {}) => (await runtime.call('tasks.create', { title, ...more })).id;
  const [bread, ann, milk] = [await make('Buy bread'), await make('Call Ann'), await make('Get milk')];
  const list = await make('Pack', { kind: 'quest', plan: ['Tent', 'Socks', 'Soap'] });
  const { page, link, view } = await openTasks(runtime, smallPhone);
  const tick = (title: string) => view.button(`Done: ${title}`).click();
  const show = (route: string) => page.evaluate((hash) => void (location.hash = `#/${hash}`), route);
  const item = (name: string) => page.getByLabel(name, { exact: true });
  await show(`tasks/${list}`);
  await item('Tent').waitFor();
  await link.cut();
  for (const name of ['Tent', 'Soap']) await item(name).check();
  await show('tasks');
  await tick('Get milk');
  await page.getByText(/^Goes out once you are connected · Get milk/).waitFor();
  await view.button('Undo').click();
  for (const title of ['Buy bread', 'Call Ann']) await tick(title);

  await page.reload();
  await view.button('Done: Get milk').waitFor();
  await expect.poll(() => view.button('Done: Buy bread').count()).toBe(0);
  // Ann has called back, and there is more to say.
  await runtime.call('tasks.finish', { id: ann });
  await runtime.call('tasks.update', { id: ann, patch: { status: 'open' } });
  await runtime.call('tasks.update', { id: list, patch: { plan: ['Tent', '✓ Socks', 'Soap', 'Map'] } });

  link.mend();
  await page.getByText('Not done: Call Ann · “Call Ann” was changed meanwhile and is still open.').waitFor();
  const task = (id: string) => runtime.call('tasks.get', { id });
  await expect.poll(async () => (await task(list)).ledger.plan).toEqual(['✓ Tent', '✓ Socks', '✓ Soap', 'Map']);
  expect((await Promise.all([bread, ann, milk].map(task))).map(({ status }) => status)).toEqual([
    'done',
    'open',
    'open',
  ]);
  expect(link.sent('tasks.finish')).toHaveLength(2);
  await view.button('Done: Call Ann').waitFor();
});

test('over a link that breaks at any moment, each tick counts once', async () => {
  const runtime = await launchSetUpRuntime();
  for (let n = 0; n < 9; n++) await runtime.call('tasks.create', { title: `Errand ${n}` });
  const { page, link, view } = await openTasks(runtime, smallPhone);
  // By key: a finger counts for nothing on a row that has just moved, and these do as others leave the list.
  const tick = (n: number) => view.button(`Done: Errand ${n}`).press('Enter');
  const done = () => runtime.call('tasks.list', { status: ['done'] });
  const unanswered = () =>
    link.sent('tasks.finish').length - link.answered.filter((method) => method === 'tasks.finish').length;
  // A press that comes before the answer to the last one waits behind it, and on a deaf link that takes a minute.
  const areDone = (count: number) =>
    expect.poll(async () => [(await done()).length, unanswered()], { interval: 200 }).toEqual([count, 0]);
  for (let n = 0; n < 9; n += 3) {
    // The first answer is lost, the second press finds no link, and the third comes as there may be one again.
    link.deaf = true;
    await tick(n);
    await areDone(n + 1);
    await link.cut();
    await tick(n + 1);
    link.mend();
    await tick(n + 2);
    await areDone(n + 3);
  }
  await view.button('Done today (9)').waitFor();
  expect((await done()).flatMap(({ ledger }) => ledger.changes ?? [])).toHaveLength(9);
  expect(await page.getByText('Not done').count()).toBe(0);
});

test('a ticked row keeps its height, as a finger that is on its way to the next one would count for nothing', async () => {
  const runtime = await launchSetUpRuntime();
  for (const at of [undefined, Date.now()]) await runtime.call('tasks.create', { title: `Errand ${at}`, at });
  const { view } = await openTasks(runtime, smallPhone);
  for (const row of await view.page.locator('.task-row', { hasText: 'Errand' }).all()) {
    const [before, after] = await row.evaluate(async (shown) => {
      const height = shown.clientHeight;
      shown.querySelector<HTMLElement>('.tick')!.click();
      while (shown.querySelector('.tick')?.ariaLabel !== 'Done') await new Promise(requestAnimationFrame);
      return [height, shown.clientHeight];
    });
    expect(after).toBe(before);
  }
});

test('what is typed as a task without a link is one in the end, with the time that its words had then', async () => {
  const runtime = await launchSetUpRuntime();
  const { page, link, view } = await openTasks(runtime, smallPhone);
  await link.cut();
  await view.field.fill('Oven off in 90 minutes');
  const typedAt = Date.now();
  await page.getByRole('button', { name: 'Give', exact: true }).tap();
  const waiting = page.getByText('Added once you are connected: Oven off in 90 minutes');
  await waiting.waitFor();
  await expect.poll(() => view.field.inputValue()).toBe('');
  await page.clock.install({ time: typedAt + 3_600_000 });
  await page.reload();
  await waiting.waitFor();
  link.mend();
  const made = () => runtime.call('tasks.list', { search: 'Oven' });
  await expect.poll(async () => (await made()).map(({ title }) => title)).toEqual(['Oven off']);
  await waiting.waitFor({ state: 'detached' });
  // By the page's clock, an hour has passed; the runtime's stands where it was.
  const [{ at = 0 } = {}] = await made();
  expect(Math.abs(at - typedAt - 30 * 60_000)).toBeLessThan(5 * 60_000);
});

test('answers wait among the lines and arrive once, in order; a yes to a step counts only now', async () => {
  const { runtime, chatId, link, page, chat } = await openFirstChat({ screen: smallPhone });
  await runtime.call('settings.update', { security: { mode: 'secure', readFolders: ['/srv/launch'] } });
  const ask = { type: 'choice', question: 'Which hall shall I book?', options: ['Foundry', 'Dock'], todo: false };
  await runtime.call('messages.send', { conversationId: chatId, body: `[[ui:${JSON.stringify(ask)}]]` });
  await chat.log.getByRole('button', { name: 'Dock' }).waitFor();
  // Enter is a new line on a phone.
  const send = async (text: string) => {
    await chat.field.fill(text);
    await page.getByTitle('Send', { exact: true }).tap();
  };
  await link.cut();
  await send('Wait, which is larger?');
  await chat.log.getByRole('button', { name: 'Dock' }).click();
  await chat.log.locator('.ask-receipt', { hasText: 'Dock' }).waitFor();
  await send('I mean the one at the harbour');
  await page.reload();
  await chat.log.locator('.ask-receipt', { hasText: 'Dock' }).waitFor();
  link.mend();
  const said = async () =>
    (await runtime.call('messages.list', { conversationId: chatId }))
      .filter(({ authorId, body }) => authorId === humanId && !body.includes('[['))
      .map(({ body }) => body);
  await expect
    .poll(said)
    .toEqual(['Wait, which is larger?', expect.stringContaining('Dock'), 'I mean the one at the harbour']);

  const file = join(tempFolder(), 'ran.txt');
  const body = `[[tool:shell.exec ${JSON.stringify({ command: `echo ran >> ${file}` })}]]`;
  await runtime.call('messages.send', { conversationId: chatId, body });
  const allow = page.getByRole('button', { name: 'Allow once' });
  await allow.waitFor();
  await link.cut();
  await allow.click();
  await page.getByText(/can’t be reached, and this counts only now/).waitFor();
  const loads = link.answered.length;
  link.mend();
  await expect.poll(() => link.answered.slice(loads)).toContain('tasks.list');
  expect(existsSync(file)).toBe(false);
  await allow.click();
  await expect.poll(() => existsSync(file)).toBe(true);
});

test('an answered card stays answered over a reload without a link, and its answer arrives once', async () => {
  const { runtime, model, agentId } = await talkToModel();
  const { page, view, link } = await openTasks(runtime, smallPhone);
  const cards = view.section('Waiting on you');
  const { id } = await runtime.call('tasks.create', { title: 'Book a hall', to: 'me' });
  model.reply({ tool: 'tasks.update', args: { id, waiting: 'person: Is the list of guests ready?' } }, 'I wait.');
  await runtime.call('tasks.give', { id, to: agentId });
  await cards.getByText('Is the list of guests ready?').waitFor();
  await expect.poll(() => runtime.call('agents.activity')).toEqual([]);
  model.reply('Thanks.');
  await link.cut();
  await cards.getByRole('button', { name: 'Yes, ready' }).tap();
  await cards.getByRole('status').waitFor();
  await page.reload();
  await view.button(/^Done today \(/).waitFor();
  await expect.poll(() => cards.count()).toBe(0);
  link.mend();
  await expect.poll(async () => (await runtime.call('tasks.get', { id })).status).not.toBe('waiting');
  expect(link.sent('tasks.answerCard')).toHaveLength(1);
});

test('a phone that says it has no network shows a lost link soon', async () => {
  const { link, page } = await openFirstChat({ paused: true, screen: smallPhone });
  link.deaf = true;
  await page.evaluate(() => dispatchEvent(new Event('offline')));
  // Without that, a minute of silence would pass first.
  await page.getByText(/not reachable/).waitFor({ timeout: 40_000 });
});
