import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { hourMs } from '../../common/time/durations.ts';
import { clockTime } from '../../common/time/format-time.ts';
import { gate } from '../../fakes/model-server/steps.ts';
import { TasksRepo } from '../../runtime/tasks/store/tasks-repo.ts';
import { colleagueToken } from '../support/colleague.ts';
import { sampleTask } from '../support/sample-task.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { smallTouchTargets } from './accessibility.ts';
import { newProfile, openPage, pressKeys, screens } from './browser.ts';
import { firstChat, launchSetUpRuntime } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';
import { finger, keys, mouse } from './hands.ts';
import { openScriptedChat } from './scripted-chat.ts';
import { openTasks } from './tasks-page.ts';

async function dragDown(block: Locator, pixels: number, touch?: boolean): Promise<void> {
  await block.scrollIntoViewIfNeeded();
  const page = block.page();
  const box = (await block.boundingBox())!;
  const [x, y] = [box.x + 60, box.y + 8];
  if (touch) {
    const device = await page.context().newCDPSession(page);
    // The finger rests before it lifts: after a fling, the browser would swallow the next tap.
    const began = Date.now() / 1000 - 1;
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', after: number, ...ys: number[]) =>
      device.send('Input.dispatchTouchEvent', {
        type,
        timestamp: began + after,
        touchPoints: ys.map((y) => ({ x, y })),
      });
    await touch('touchStart', 0, y);
    await touch('touchMove', 0.3, y + pixels);
    await touch('touchEnd', 1);
    return;
  }
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x, y + pixels, { steps: 3 });
  await page.mouse.up();
}

test('of thousands of open tasks the newest load first, none is lost, and they are counted once all are there', async () => {
  const runtime = await launchSetUpRuntime();
  await runtime.call('work.stop');
  const { agentId } = await firstChat(runtime);
  runtime.withData((db) => {
    const tasks = new TasksRepo(db);
    const insert = (n: number) => tasks.insert(sampleTask(`task_${n}`, { assigneeId: agentId, createdAt: n }));
    db.tx(() => Array.from({ length: 2300 }, (_, n) => insert(n)));
  });
  const profile = await newProfile();
  const link = await FaultyLink.into(profile);
  const older = gate();
  link.refuse = async ({ params }) => {
    if (JSON.stringify(params ?? {}).includes('olderThan')) await older.wait;
    return undefined;
  };
  const page = await openPage(runtime, { route: '/tasks', profile });
  const asked = page.getByRole('region', { name: 'Asked by you' });
  const count = asked.locator('.list-heading .count');
  await asked.getByText('task_2299').waitFor();
  expect(await count.count()).toBe(0);
  older.open();
  await expect.poll(() => count.textContent()).toBe('2300');
});

test('a file dropped on the page goes with the new task, on another task with that one, and beside them changes nothing', async () => {
  const runtime = await launchSetUpRuntime();
  const { page, link, view } = await openTasks(runtime, {});
  const dataTransfer = await page.evaluateHandle(() => {
    const dragged = new DataTransfer();
    dragged.items.add(new File(['The plan'], 'plan.txt'));
    return dragged;
  });
  const stays = await page.locator('.rail').evaluate((rail, dragged) => {
    const drop = new DragEvent('drop', { dataTransfer: dragged, bubbles: true, cancelable: true });
    return !rail.dispatchEvent(drop);
  }, dataTransfer);
  expect(stays).toBe(true);
  for (const event of ['dragover', 'drop']) await page.locator('.calendar').dispatchEvent(event, { dataTransfer });
  await view.button('Remove plan.txt').waitFor();
  await view.field.fill('Read the plan\nBook the hall');
  await page.getByText('2 tasks – one per line, files with the first').waitFor();
  await view.field.fill('Read the plan');
  await view.button('Give').click();
  await view.button('Remove plan.txt').waitFor({ state: 'detached' });
  expect(link.sent('tasks.addLine')).toMatchObject([{ params: { attachments: [{ name: 'plan.txt' }] } }]);

  await page.getByRole('button', { name: 'Read the plan' }).dispatchEvent('drop', { dataTransfer });
  await page.getByLabel('Write in this task…').waitFor();
  await view.button('Remove plan.txt').waitFor();
});

test('before Enter it stands there who gets a line, and one press keeps it and those typed right after', async () => {
  const runtime = await launchSetUpRuntime();
  const { view, page } = await openTasks(runtime, {});
  const who = async () =>
    page.getByRole('radiogroup', { name: 'Who gets it' }).locator('[aria-checked=true]').innerText();
  await view.field.fill('Call Bo in 20 minutes');
  await expect.poll(who).toBe('Me');
  await view.field.fill('Call Bo in 20 minutes\nBook the hall');
  await view.field.press('Enter');
  await page.getByText(/^2 tasks → You and /).waitFor();
  await view.field.fill('Buy milk on Friday');
  await page.getByText(/ – or the assistant decides$/).waitFor();
  await runtime.call('settings.update', { day: { aiHelps: false } });
  await page.getByText('or click a time in the calendar').waitFor();
  await runtime.call('settings.update', { day: { aiHelps: true } });
  await view.field.fill('Buy milk');
  await expect.poll(who).toBe('Team');
  await page.getByRole('radio', { name: 'Me' }).click();
  await page.keyboard.type('\nBuy bread');
  await view.standsIn('Buy milk', 'Yours');
  await expect.poll(() => view.field.inputValue()).toBe('Buy bread');
  await page.keyboard.press('Enter');
  await view.standsIn('Buy bread', 'Yours');
  await view.field.fill('Pay the rent every 1st of the month');
  const comesOnce = page.getByText('This to-do comes once.');
  await comesOnce.waitFor();
  await view.field.press('Enter');
  await view.standsIn('Pay the rent', 'Yours');
  await comesOnce.waitFor();
  await page.getByRole('button', { name: /^Chats/ }).click();
  await page.getByRole('button', { name: /^Tasks/ }).click();
  await expect.poll(who).toBe('Me');
  await page.reload();
  await expect.poll(who).toBe('Me');
});

test('a reminder that comes due shows itself, also over the list that has it', async () => {
  const runtime = await launchSetUpRuntime();
  const { view } = await openTasks(runtime, {});
  const toast = view.page.locator('[data-notice^=toast]');
  const call = { type: 'timer', label: 'Call the bank', at: new Date(Date.now() + 3000).toISOString() };
  await runtime.call('tasks.create', { title: call.label, to: 'me', widget: call });
  await toast.filter({ hasText: call.label }).waitFor();
});

test('a repeating to-do that was done by mistake is taken back', async () => {
  const runtime = await launchSetUpRuntime();
  const { view } = await openTasks(runtime, {});
  const at = new Date(Date.now() + hourMs).toISOString();
  const label = 'Water the plants';
  const widget = { type: 'timer', label, at, repeat: 'daily' };
  const { id } = await runtime.call('tasks.create', { title: label, to: 'me', widget });
  const time = async () => (await runtime.call('tasks.get', { id })).at;
  await view.page.locator('.task-row', { hasText: label }).getByRole('button').first().click();
  await expect.poll(time).toBeGreaterThan(Date.parse(at) + 20 * hourMs);
  await view.button('Undo').click();
  await expect.poll(time).toBe(Date.parse(at));
  await view.page.evaluate((id) => location.assign(`#/tasks/${id}`), id);
  await view.page
    .getByRole('main')
    .getByText(/ · Daily$/)
    .waitFor();
});

test('a quest opens with its parts and "Done" above the conversation, and a to-do says its title no third time', async () => {
  const runtime = await launchSetUpRuntime();
  const quest = await runtime.call('tasks.create', { kind: 'quest', title: 'Move the office', to: 'me' });
  for (const title of ['Pack', 'Carry']) await runtime.call('tasks.create', { title, to: 'me', parentId: quest.id });
  const { page, view } = await openTasks(runtime, {});
  const main = page.getByRole('main');
  await view.button(/^Move the office/).click();
  await main.getByRole('button', { name: /Pack/ }).waitFor();
  await main.getByRole('button', { name: 'Done', exact: true }).waitFor();
  await view.looksRight();
  await view.button('Hide the parts').click();
  await view.button('0 of 2 parts done').waitFor();

  const { tasks } = await runtime.call('tasks.addLine', { text: 'Buy milk', to: 'me', clientId: 'milk' });
  await page.evaluate((id) => location.assign(`#/tasks/${id}`), tasks[0]!.id);
  await main.getByRole('button', { name: 'Done', exact: true }).waitFor();
  expect(await main.getByText('Buy milk', { exact: true }).count()).toBe(2);
});

test.each(screens)('a task is typed, moved, given away, answered, finished and undone: $name', async ({ screen }) => {
  const hand = screen.hasTouch ? finger : mouse;
  const { runtime, model, agentId } = await talkToModel();
  const { page, view, zone } = await openTasks(runtime, screen);
  const title = 'Book the venue';
  await page.getByText('Nothing needs you right now.').waitFor();
  await view.looksRight();

  await view.field.fill(`${title} today 14:00`);
  await view.button('Remove the time').waitFor();
  await hand.press(view.button('Give'));
  await view.standsIn(title, 'Yours');
  const { id } = (await runtime.call('tasks.list', { search: title }))[0]!;

  await view.show('Calendar');
  await dragDown(page.getByTitle(`14:00–14:30 ${title}`), 72, screen.hasTouch);
  await expect.poll(async () => clockTime((await runtime.call('tasks.get', { id })).at!, zone)).toBe('15:30');
  await page.getByTitle(`15:30–16:00 ${title}`).waitFor();
  await view.looksRight();
  await view.show('Tasks');

  const thinking = gate();
  const ask = { type: 'choice', question: 'Which venue shall I book?', options: ['Old Foundry', 'The Dock'] };
  model.reply(
    [
      thinking,
      {
        tool: 'tasks.add',
        args: {
          title: ask.question,
          notes:
            '> Somewhere by the water\n\nBoth are free on 12 March and held until Friday. I book the one you pick.',
          quest: id,
          ask,
        },
      },
    ],
    { tool: 'tasks.update', args: { id, waiting: 'person: Which venue?' } },
    'I have asked.',
  );
  await hand.press(view.row(title));
  await hand.press(page.locator('.chat-title'));
  await view.button('Give to…').waitFor();
  await view.looksRight();
  await hand.press(view.button('Give to…'));
  await hand.press(view.menuItem((await runtime.call('agents.get', { id: agentId })).name));
  if (screen.hasTouch) await hand.press(view.button('Close'));
  await hand.press(view.button('Back'));
  await view.standsIn(title, 'Asked by you');
  await view
    .section('Asked by you')
    .getByText(/ is on it/)
    .waitFor();

  thinking.open();
  await view.section('Waiting on you').getByText(ask.question).waitFor();
  await page.locator('blockquote', { hasText: 'Somewhere by the water' }).waitFor();
  await view.standsIn(title);
  await view.looksRight();
  if (screen.hasTouch) expect(await smallTouchTargets(page)).toEqual([]);
  await expect.poll(() => runtime.call('agents.activity')).toEqual([]);

  model.reply({ tool: 'tasks.update', args: { id, status: 'done', result: 'Booked.' } }, 'Booked.');
  await hand.press(view.button('The Dock'));
  await view.section('Waiting on you').getByRole('status').getByText('The Dock').waitFor();
  await view
    .section('Asked by you')
    .getByText(/^done /)
    .waitFor();
  await view.section('Asked by you').getByText('Booked.').waitFor();
  await view.standsIn(title, 'Asked by you');
  await view.looksRight();

  await hand.hold(view.row(title));
  await hand.press(view.menuItem('Undo last change'));
  await view
    .section('Asked by you')
    .getByText(/^done /)
    .waitFor({ state: 'detached' });
  expect((await runtime.call('tasks.get', { id })).status).toBe('open');
});

test('a found task of an agent says who has it', async () => {
  const runtime = await launchSetUpRuntime();
  const { id } = await runtime.call('agents.create', { name: 'Lena', instructions: 'Count.' });
  await runtime.call('agents.update', { id, patch: { status: 'paused' } });
  await runtime.call('tasks.create', { title: 'Count the cups', to: id });
  const { page, view } = await openTasks(runtime, mouse.screen);
  await view.button('Search tasks').click();
  await page.keyboard.type('cups');
  await view.section('Found').getByText('Lena', { exact: true }).waitFor();
});

test("a to-do's checklist stands where the to-do is done", async () => {
  const runtime = await launchSetUpRuntime();
  await runtime.call('tasks.create', { title: 'Inspection', to: 'me', plan: ['Clean the fridge', 'Sign the plan'] });
  const { page, view } = await openTasks(runtime, {});
  await view.row('Inspection').getByText('☑ 0/2').waitFor();
  await view.row('Inspection').click();
  await page.getByRole('log').getByRole('checkbox', { name: 'Clean the fridge' }).click();
  await page.getByRole('log').getByText('☑ 1/2').waitFor();
  await view.looksRight();
});

test('by keys alone: add, set the time, tick a checklist, finish, undo, pick a day, search, delete', async () => {
  const runtime = await launchSetUpRuntime();
  const quest = await runtime.call('tasks.create', {
    kind: 'quest',
    title: 'Launch evening',
    to: 'me',
    plan: ['Invite'],
  });
  await runtime.call('tasks.create', {
    title: 'Sign the offer',
    to: 'me',
    parentId: quest.id,
    at: Date.now() + hourMs,
    minutes: 90,
  });
  const { page, view } = await openTasks(runtime, keys.screen);
  await keys.enter(view.field);
  await page.keyboard.type('Call the bank today 16:00');
  await pressKeys(page, 'Enter');
  await keys.press(view.button('Done: Call the bank'));
  await view.standsIn('Call the bank');
  await keys.press(view.button('Done today (1)'));
  await keys.hold(view.row('Call the bank'));
  await keys.press(view.menuItem('Undo last change'));
  await view.standsIn('Call the bank', 'Yours');
  await keys.hold(view.row('Call the bank'));
  await keys.press(view.menuItem('Remove'));
  await view.standsIn('Call the bank');
  await keys.press(view.button('Undo'));
  await view.standsIn('Call the bank', 'Yours');
  await keys.press(page.getByRole('radio', { name: 'Week' }));
  await page.locator('.week').getByText('Sign the offer').waitFor();
  await view.looksRight();

  await keys.press(view.row('Sign the offer'));
  await keys.press(view.section('Task').getByTitle('Set the time').last());
  await page.getByRole('textbox', { name: 'New time' }).and(page.locator(':focus')).waitFor();
  await page.keyboard.type('tomorrow 10:00');
  await view.looksRight();
  await pressKeys(page, 'Enter');
  await keys.enter(page.getByRole('checkbox', { name: 'Invite' }));
  await pressKeys(page, 'Space');
  await page.getByText('☑ 1/1').waitFor();
  await keys.press(view.button('Back'));
  await view.section('Yours').getByText('tomorrow 10:00–11:30').waitFor();

  await keys.press(page.getByTitle(/choose a day$/));
  await view.looksRight();
  await keys.press(page.getByRole('dialog').getByRole('button', { name: 'Previous month' }));
  await keys.press(page.getByRole('dialog').getByRole('button', { name: /\b15 / }));
  await page.getByText('Nothing was on this day.').waitFor();
  await keys.press(view.button('Search tasks'));
  await page.keyboard.type('evening launch');
  await view.standsIn('Launch evening', 'Found');
  await keys.hold(view.row('Launch evening'));
  await keys.press(view.menuItem('Delete'));
  await keys.press(page.getByRole('dialog').getByRole('button', { name: 'Delete' }));
  await page.getByText('Nothing found.').waitFor();
  await page.evaluate((id) => location.assign(`#/tasks/${id}`), quest.id);
  await page.getByText('This task is gone.').waitFor();
});

test.each(screens)('what loads says so, and what fails loses nothing: $name', async ({ screen }) => {
  const runtime = await launchSetUpRuntime();
  const { page, view, link } = await openTasks(runtime, screen);
  const refuse = (...methods: string[]) => {
    link.refuse = ({ method }) =>
      methods.includes(method) ? { code: 'internal', message: 'The disk is full.' } : undefined;
  };
  await page.getByText('Nobody is working on a task right now.').waitFor();
  refuse('tasks.addLine');
  await view.field.fill('Pay the rent /10:00');
  await view.button('Give').click();
  await page.getByText('Could not add it').waitFor();
  refuse('tasks.update', 'chats.thread');
  await view.show('Calendar');
  await page.locator('[data-slot="660"]').click();
  const block = page.getByTitle('11:00–11:30 Pay the rent');
  await dragDown(block, 48, screen.hasTouch);
  await expect.poll(() => link.sent('tasks.update')).toHaveLength(1);
  await block.click();
  await page.getByRole('log').getByRole('button', { name: 'Done' }).waitFor();
  const roomless = await runtime.call('tasks.create', { title: 'Water the plants', to: 'me' });
  await page.evaluate((id) => location.assign(`#/tasks/${id}`), roomless.id);
  await page.getByText('This task could not be opened').waitFor();
  await view.looksRight();
  refuse();
  await view.button('Retry').click();
  await page.getByRole('log').getByRole('button', { name: 'Done' }).waitFor();

  const loading = gate();
  link.refuse = ({ method }) =>
    method === 'tasks.list' ? loading.wait.then(() => ({ code: 'internal', message: 'No.' })) : undefined;
  await page.addInitScript(() => Reflect.deleteProperty(window, 'indexedDB'));
  await view.button('Back').click();
  await page.reload();
  await page.locator('.opening-screen').waitFor();
  await view.looksRight();
  loading.open();
  await view.section('Working').getByText('The tasks could not be loaded.').waitFor();
  await view.looksRight();
  await page.evaluate(() => void (location.hash = '/calls'));
  await page.getByRole('navigation', { name: 'Calls' }).getByText('Loading…').waitFor();
  expect(await page.getByText('No calls yet').count()).toBe(0);
  await page.evaluate(() => void (location.hash = '/tasks'));
  refuse();
  await view.standsIn('Pay the rent', 'Yours');

  link.refuse = ({ method, params }) =>
    method === 'tasks.list' && 'completedSince' in Object(params)
      ? { code: 'internal', message: 'The disk is full.' }
      : undefined;
  await page.reload();
  await view.section('Done today').getByText('What was done could not be loaded · The disk is full.').waitFor();
  expect(await view.button('Done today').count()).toBe(1);

  refuse('tasks.list', 'calendar.list');
  await page.getByTitle(/choose a day$/).click();
  // The picker has read the month before.
  for (const _ of [1, 2]) await page.getByRole('dialog').getByRole('button', { name: 'Previous month' }).click();
  await page.getByRole('dialog').getByRole('button', { name: /\b15 / }).click();
  await view.show('Calendar');
  const missing = ['Appointments', 'What was done'].map((what) => `${what} could not be loaded · The disk is full.`);
  await view.section('Calendar').getByText(missing.join(' ')).waitFor();
});

test('a reply that is being typed outlasts a change of its card', async () => {
  const { runtime, model, agentId } = await talkToModel();
  const { page, view, link } = await openTasks(runtime, mouse.screen);
  const cards = view.section('Waiting on you');
  const ids: string[] = [];
  for (const title of ['Invite', 'Cater', 'Decorate']) {
    const { id } = await runtime.call('tasks.create', { title, to: 'me' });
    model.reply({ tool: 'tasks.update', args: { id, waiting: 'person: Is the hall free?' } }, 'I have asked.');
    await runtime.call('tasks.give', { id, to: agentId });
    await cards.getByText(`· ${ids.push(id)} task`).waitFor();
    await expect.poll(() => runtime.call('agents.activity')).toEqual([]);
  }
  const reply = page.getByRole('textbox', { name: 'Your answer' });
  await view.button('Reply').click();
  await reply.fill('From six on');
  await page.reload();
  await expect.poll(() => reply.inputValue()).toBe('From six on');
  await runtime.call('tasks.delete', { id: ids[0]! });
  await cards.getByText('· 2 tasks').waitFor();
  expect(await reply.count()).toBe(1);

  link.refuse = async ({ method }) =>
    void (method === 'tasks.answerCard' && (await runtime.call('tasks.delete', { id: ids[1]! })));
  await view.button('Send').click();
  await cards.getByText('This question changed.').waitFor();
  link.refuse = () => undefined;
  await view.button('Send').click();
  await cards.getByRole('status').getByText('From six on').waitFor();
});

test("a task's room and its details ask a question once", async () => {
  const { page, runtime, model, agentId } = await openScriptedChat();
  const ask = { type: 'choice', question: 'Which day suits you?', options: ['Friday', 'Saturday'] };
  const notes = 'The restaurant has a table on both days. I book the one that you pick.';
  const args = { title: ask.question, notes, quest: '', ask };
  const thinking = gate();
  model.reply([thinking, { tool: 'tasks.add', args }], 'I have asked.');
  args.quest = (await runtime.call('tasks.create', { title: 'Plan the dinner', to: agentId })).id;
  thinking.open();
  await expect.poll(() => runtime.call('todos.list')).toHaveLength(1);
  const [asked] = await runtime.call('todos.list');
  await page.evaluate((askId) => location.assign(`#/tasks/${askId}`), asked!.id);
  await page.getByRole('region', { name: 'Task', exact: true }).getByText(notes).waitFor();
  await page.getByRole('log').getByRole('button', { name: 'Friday' }).waitFor();
  expect(await page.getByRole('button', { name: 'Friday' }).count()).toBe(1);
});

test('what came of a task stands in its room, though the agent only asked something there and said that it is done', async () => {
  const { page, runtime, model, agentId } = await openScriptedChat();
  const evidence = [{ kind: 'file', label: 'The bill', ref: 'bill.txt' }];
  model.reply('Which invoice?\n\n<idle/>', {
    tool: 'tasks.update',
    args: { status: 'done', result: 'It is 900 €.', evidence },
  });
  model.reply('Done. <idle/>');
  writeFileSync(join(runtime.data, 'workspace', 'bill.txt'), '900 €');
  const { id } = await runtime.call('tasks.create', { title: 'What do we owe?', to: agentId });
  await page.evaluate(() => location.assign('#/tasks'));
  await page.getByText('new message for you').waitFor();
  await page.evaluate((taskId) => location.assign(`#/tasks/${taskId}`), id);
  await page.getByRole('log').getByText('Which invoice?').waitFor();
  await runtime.call('messages.send', { conversationId: id, body: 'The newest' });
  await page.getByRole('log').getByText('It is 900 €.').waitFor();
  await page.getByRole('log').getByRole('button', { name: 'Open', exact: true }).click();
  await page.getByRole('button', { name: 'Close bill.txt' }).waitFor();
});

test('a to-do that is shown as a review takes a verdict', async () => {
  const runtime = await launchSetUpRuntime();
  const { id } = await runtime.call('tasks.create', { title: 'Read the offer', to: 'me' });
  const { page, view } = await openTasks(runtime, mouse.screen);
  await mouse.hold(view.row('Read the offer'));
  await view.menuItem('Show as').click();
  await page.locator('.menu-item', { hasText: 'Review' }).click();
  await view.button('Open: Read the offer').click();
  await view.button('Looks good').click();
  await expect
    .poll(async () => (await runtime.call('tasks.get', { id })).result?.answer)
    .toEqual({ verdict: 'Looks good' });
});

test('a security request waits under "Needs you", and its answer there lets the step run', async () => {
  const runtime = await launchSetUpRuntime();
  await runtime.call('settings.update', { security: { mode: 'secure' } });
  const { view } = await openTasks(runtime, mouse.screen);
  const file = join(tempFolder(), 'ran.txt');
  const body = `[[tool:shell.exec ${JSON.stringify({ command: `echo ran >> ${file}` })}]]`;
  const { chatId: conversationId } = await firstChat(runtime);
  await runtime.call('messages.send', { conversationId, body });
  const allow = view.section('Needs you').getByRole('button', { name: /^Allow once/ });
  await allow.waitFor();
  await view.looksRight();
  expect([existsSync(file), await view.button('Review').count()]).toEqual([false, 0]);
  const [asked] = await runtime.call('todos.list');
  await expect.poll(() => runtime.call('agents.activity')).toMatchObject([{ waitsOn: asked!.id }]);
  await allow.click();
  await expect.poll(() => existsSync(file)).toBe(true);
  const lines = await runtime.call('messages.list', { conversationId });
  expect(lines.map((line) => line.body)).toContainEqual(expect.stringMatching(/^Allowed: .*\(once\b.*\)\.$/));
  await view.section('Needs you').getByText('Nothing needs you right now.').waitFor();
});

test.each([mouse, finger])(
  'a member sees their own tasks, and is offered nothing that is refused: $by',
  async (hand) => {
    const runtime = await launchSetUpRuntime();
    const { id: to } = await runtime.call('people.save', { name: 'Max', scopes: { spaces: 'all' } });
    await runtime.call('tasks.create', { title: 'See the doctor', to: 'me', private: true });
    await runtime.call('tasks.create', { title: 'Count the stock', to });
    const { id } = await runtime.call('tasks.create', {
      title: 'Send the slips',
      to,
      widget: { type: 'upload', label: 'Slips' },
    });
    const widget = { type: 'choice', question: 'Which van?', options: ['Red', 'Blue'] };
    const asked = await runtime.call('tasks.create', { title: widget.question, to, widget });
    const { page, view, link } = await openTasks(runtime, hand.screen, colleagueToken(runtime, to));
    await view.standsIn('Count the stock', 'Needs you');
    await view.looksRight();
    await hand.press(page.getByRole('button', { name: 'Blue' }));
    await expect
      .poll(async () => (await runtime.call('tasks.get', { id: asked.id })).result?.answer)
      .toEqual({ choice: 'Blue' });
    await view.field.fill('Order boxes today 15:00');
    await hand.press(view.button('Give'));
    await hand.press(view.button('Done: Order boxes'));
    await view.standsIn('Order boxes');

    await hand.hold(view.row('Count the stock'));
    await expect
      .poll(() => page.locator('.menu-item').allTextContents())
      .toEqual(["Can't do…", 'Important', 'Rename…']);
    await pressKeys(page, 'Escape');
    const owners = await openPage(runtime, { route: '/tasks' });
    await owners.getByText('Send the slips').first().waitFor();
    await hand.hold(view.button('Send the slips'));
    await hand.press(view.menuItem("Can't do…"));
    await page.getByRole('textbox', { name: "Why you can't do this" }).fill('I am away');
    await view.looksRight();
    await pressKeys(page, 'Enter');
    // It is with its giver again.
    await expect.poll(async () => (await runtime.call('tasks.get', { id })).assigneeId).toBeUndefined();
    expect(await runtime.call('tasks.get', { id })).toMatchObject({ status: 'open', notes: '' });
    await owners.getByText("Max can't do: Send the slips").waitFor();
    expect([await page.getByText('See the doctor').count(), link.refusedByRuntime]).toEqual([0, []]);
  },
);
