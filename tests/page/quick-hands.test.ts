import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { hourMs } from '../../common/time/durations.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { launchSetUpRuntime, openFirstChat } from './chat-page.ts';
import { finger, mouse } from './hands.ts';
import { openTasks } from './tasks-page.ts';
import { openTeam } from './team-page.ts';

/** Presses a place again and again, whatever comes to lie there. */
async function pressPlace(target: Locator, touch: boolean, times: number): Promise<void> {
  const page = target.page();
  await target.scrollIntoViewIfNeeded();
  const { x, y, width, height } = (await target.boundingBox())!;
  const [middle, center] = [x + width / 2, y + height / 2] as const;
  if (!touch) await page.mouse.move(middle, center);
  for (let clickCount = 1; clickCount <= times; clickCount++) {
    if (touch) await page.touchscreen.tap(middle, center);
    else {
      await page.mouse.down({ clickCount });
      await page.mouse.up({ clickCount });
    }
    await page.waitForTimeout(120);
  }
}

test.each([mouse, finger])('quick presses in one place answer only what was read there: $by', async ({ screen }) => {
  const touch = screen.hasTouch === true;
  const runtime = await launchSetUpRuntime();
  await runtime.call('settings.update', { security: { mode: 'secure' } });
  const file = join(tempFolder(), 'ran.txt');
  for (const name of ['Ann', 'Ben', 'Cleo']) {
    const { id } = await runtime.call('agents.create', { name, role: 'Writer' });
    const chat = await runtime.call('chats.create', { agentIds: [id], title: name });
    const body = `[[tool:shell.exec ${JSON.stringify({ command: `echo ran >> ${file}` })}]]`;
    await runtime.call('messages.send', { conversationId: chat.id, body });
    await runtime.call('tasks.create', { title: `Call ${name}`, to: 'me' });
  }
  // With more below it, the list stays where it is scrolled to.
  for (let at = 1; at <= 12; at++) await runtime.call('tasks.create', { title: `Read letter ${at}`, to: 'me' });
  const open = async () => (await runtime.call('todos.list', {})).map(({ title }) => title);
  const { page, view } = await openTasks(runtime, screen);

  const allow = view.section('Needs you').getByText(/^Allow once/);
  await expect.poll(() => allow.count()).toBe(3);
  await pressPlace(allow.first(), touch, 4);
  await expect.poll(() => existsSync(file)).toBe(true);
  await expect.poll(() => allow.count()).toBe(2);

  const tick = (title: string) => view.button(`Done: ${title}`);
  await pressPlace(tick('Call Ann'), touch, 4);
  await view.section('Yours').getByText('Call Ann').waitFor({ state: 'detached' });
  expect([readFileSync(file, 'utf8'), await open()]).toMatchObject(['ran\n', { length: 16 }]);

  // The row that slides under a resting pointer is not the one that it was put on.
  const { x, y } = (await tick('Call Ben').boundingBox())!;
  if (!touch) await page.mouse.move(x + 8, y + 8);
  const [ben] = (await runtime.call('tasks.list', { search: 'Call Ben' }))!;
  await runtime.call('tasks.finish', { id: ben!.id });
  await page.waitForFunction(
    () => !document.querySelector('[aria-label="Done: Call Ben"], [aria-label=Yours] .closed'),
  );
  await (touch ? page.touchscreen.tap(x + 8, y + 8) : page.mouse.down().then(() => page.mouse.up()));
  await page.waitForTimeout(500);
  expect(await open()).toContain('Call Cleo');
  await (touch ? page.touchscreen.tap(x + 8, y + 8) : page.mouse.down().then(() => page.mouse.up()));
  await expect.poll(open).not.toContain('Call Cleo');

  const widget = {
    type: 'timer',
    label: 'Take the pill',
    at: new Date(Date.now() + hourMs).toISOString(),
    repeat: 'daily',
  };
  const { id } = await runtime.call('tasks.create', { title: 'Take the pill', to: 'me', widget });
  await page.waitForTimeout(500);
  await pressPlace(tick('Take the pill'), touch, 4);
  expect((await runtime.call('tasks.get', { id })).ledger.doneCount).toBe(1);
});

test.each([{ reload: false }, { reload: true }])(
  'what a press has made is not made again when its answer was lost (reload: $reload)',
  async ({ reload }) => {
    const { runtime, chatId, page, link, chat } = await openFirstChat({ paused: true });
    const schedules = () => runtime.call('schedules.list', { conversationId: chatId });
    const tasks = () => runtime.call('tasks.list', { search: 'Buy milk' });

    const field = page.getByRole('textbox', { name: /^(Scheduled message|Message) / });

    async function pressTwice(press: () => Promise<unknown>, made: () => Promise<unknown[]>): Promise<void> {
      link.deaf = true;
      await press();
      await expect.poll(async () => (await made()).length).toBe(1);
      await link.cut();
      link.mend();
      // The same page asks again by itself; the next one leaves it to the person.
      if (reload) {
        await page.reload();
        await chat.loaded();
        await expect.poll(() => field.inputValue()).not.toBe('');
        // A button that has only just come back takes no press.
        await page.waitForTimeout(500);
        await press();
      }
      await expect.poll(() => field.inputValue()).toBe('');
      expect(await made()).toHaveLength(1);
    }

    await field.fill('/todo Buy milk');
    await pressTwice(() => field.press('Enter'), tasks);
    await field.fill('Good morning');
    await page.getByRole('button', { name: 'Send', exact: true }).click({ button: 'right' });
    await page.locator('.menu-item', { hasText: 'Schedule…' }).click();
    await page.getByRole('button', { name: 'Schedule', exact: true }).waitFor();
    await pressTwice(() => page.getByRole('button', { name: 'Schedule', exact: true }).click(), schedules);
  },
);

test('what is being written in a line or the task field stays when the person looks elsewhere', async () => {
  const { page, chat, chatId } = await openFirstChat({ paused: true });
  await chat.send('Se you at six');
  await expect.poll(() => chat.settled()).toHaveLength(1);
  await page.getByText('Se you at six').last().click({ button: 'right' });
  await page.locator('.menu-item', { hasText: 'Edit' }).click();
  const editor = page.getByRole('textbox', { name: 'Edit message' });
  await editor.fill('See you at seven');

  await page.evaluate(() => location.assign('#/tasks'));
  const field = page.getByRole('textbox', { name: 'New task' });
  await field.fill('Book the hall at 15:00');
  const dropTime = page.getByRole('button', { name: 'Remove the time' });
  await dropTime.click();
  await page.reload();
  await expect.poll(() => field.inputValue()).toBe('Book the hall at 15:00');
  await page.getByText('No time', { exact: true }).waitFor();
  expect(await dropTime.count()).toBe(0);
  await field.fill('');
  await field.fill('Call Bo at 15:00');
  await dropTime.waitFor();
  await page.evaluate((id) => location.assign(`#/chat/${id}`), chatId);
  await expect.poll(() => editor.inputValue()).toBe('See you at seven');
  // A button that has only just come takes no press.
  await page.waitForTimeout(500);
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await expect.poll(() => chat.settled()).toEqual(['See you at seven']);
});

test('the button that lay grey under the mouse takes a press as soon as the text is written', async () => {
  const { page, chat } = await openFirstChat({ paused: true });
  await chat.send('See you at six');
  const send = page.getByRole('button', { name: 'Send', exact: true });
  await send.hover({ force: true });
  await page.waitForTimeout(500);
  // On a busy machine, the browser says late what lies under the mouse.
  await page.evaluate(() =>
    addEventListener('input', ({ timeStamp }) => {
      while (performance.now() - timeStamp < 500);
    }),
  );
  await page.getByRole('textbox', { name: /^Message / }).fill('At seven');
  await send.click();
  await expect.poll(() => chat.settled()).toEqual(['See you at six', 'At seven']);
});

test('an Enter that is held down does not answer what it has opened', async () => {
  const { runtime, page, tom, vera, item, stored, goTo } = await openTeam();
  async function holdEnter(): Promise<void> {
    for (let times = 1; times <= 5; times++) {
      await page.keyboard.down('Enter');
      await page.waitForTimeout(100);
    }
    await page.keyboard.up('Enter');
  }
  await goTo(`/${vera}`);
  await page.locator('.title-menu button').press('Enter');
  await item('Archive').focus();
  await holdEnter();
  await page.getByRole('dialog').getByRole('button', { name: 'Archive' }).waitFor();
  expect((await stored(vera)).archivedAt).toBeUndefined();
  await page.keyboard.press('Enter');
  await page.waitForURL(/#\/team$/);

  const { id } = await runtime.call('chats.direct', { memberId: tom });
  await page.evaluate((hash) => void (location.hash = hash), `#/chat/${id}`);
  await page.locator('.chat-title').press('Enter');
  await page.getByRole('button', { name: 'Start a group with them' }).focus();
  await holdEnter();
  const picker = page.getByRole('dialog', { name: 'New chat' });
  await picker.locator('input').first().fill('Scout');
  await holdEnter();
  // The first Enter has chosen it. With nothing typed, another one would start the group.
  await expect.poll(() => picker.locator('input').first().inputValue()).toBe('');
  expect(page.url()).toContain(id);
});
