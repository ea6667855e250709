import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { seriousProblems } from './accessibility.ts';
import { desktopWindow, phoneScreen, pressKeys } from './browser.ts';
import { storedBodies } from './chat-page.ts';
import { openTeamChat } from './team-chat.ts';

const pixel = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

async function bottomOf(control: Locator): Promise<number> {
  const box = await control.boundingBox();
  return box ? box.y + box.height : Infinity;
}

test('by keys alone: a mention, a reply, commands, and a line that is too long', async () => {
  const { page, chat, anna, lastLine, runtime, chatId } = await openTeamChat();
  await page.keyboard.type('Ask @an');
  await page.getByRole('option', { name: /Anna/ }).waitFor();
  await pressKeys(page, 'ArrowDown', 'Enter', 'Control+z');
  expect(await chat.field.inputValue()).toBe('Ask @an');
  await page.keyboard.press('Control+Shift+z');
  await page.keyboard.type('now\n');
  await expect.poll(lastLine).toMatchObject({ body: 'Ask @Anna now', mentions: [anna] });

  const replyTo = (await lastLine())?.id;
  await chat.log.locator('article.human').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Reply' }).press('Enter');
  await page.locator('.composer:focus-within .reply-quote').waitFor();
  await page.keyboard.type('/important Hurry\n');
  await expect.poll(lastLine).toMatchObject({ body: 'Hurry', priority: 'important', replyTo });

  await chat.log.locator('article.human').last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Reply' }).press('Enter');
  await page.locator('.reply-quote').last().waitFor();
  await chat.send('/todo Buy milk');
  await page.getByText(/✓ Task → You · Buy milk/).waitFor();
  expect(await chat.field.inputValue()).toBe('');
  const made = { title: 'Buy milk', notes: expect.stringContaining('> Hurry') };
  expect(await runtime.call('tasks.list', {})).toContainEqual(expect.objectContaining(made));

  await chat.log.locator('article.human').last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Reply' }).press('Enter');
  await page.locator('.reply-quote').last().waitFor();
  await chat.send('/todo ');
  await page.getByText(/✓ Task → You · Hurry/).waitFor();
  await chat.send('/todo Fetch bread\nPay the rent');
  await page.getByText(/✓ 2 tasks → You · Fetch bread · Pay the rent/).waitFor();

  await chat.send('x'.repeat(100_005));
  await page.locator('.composer').getByText('5 characters too long').waitFor();
  expect(await chat.field.inputValue()).toHaveLength(100_005);
  await chat.send('/Task is a word');
  await expect.poll(() => storedBodies(runtime, chatId)).toEqual(['Ask @Anna now', 'Hurry', '/Task is a word']);
});

test('a chosen file and a pasted picture go with the line, and with a task', async () => {
  const { runtime, page, chat, button, item, lastLine } = await openTeamChat(phoneScreen);
  await button('Add').tap();
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), item('Files').tap()]);
  await chooser.setFiles({ name: 'plan.txt', mimeType: 'text/plain', buffer: Buffer.from('The plan') });
  await page.getByRole('button', { name: /Remove plan.txt/ }).waitFor();
  await chat.field.evaluate((field, data) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(
      new File([Uint8Array.from(atob(data), (char) => char.charCodeAt(0))], 'shot.png', { type: 'image/png' }),
    );
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  }, pixel);
  await page.getByRole('button', { name: /Remove shot.png/ }).waitFor();
  await button('Send').tap();
  await expect
    .poll(lastLine)
    .toMatchObject({ attachments: [{ name: 'plan.txt' }, { name: 'shot.png', mime: 'image/png' }] });

  await button('Add').tap();
  const [another] = await Promise.all([page.waitForEvent('filechooser'), item('Files').tap()]);
  await another.setFiles({ name: 'list.txt', mimeType: 'text/plain', buffer: Buffer.from('The list') });
  const file = page.getByRole('button', { name: /Remove list.txt/ });
  await file.waitFor();
  await chat.field.fill('/task Read it');
  await button('Send').tap();
  await file.waitFor({ state: 'detached' });
  const files = async () => (await runtime.call('tasks.list', {})).map((task) => task.files?.map(({ name }) => name));
  expect(await files()).toEqual([['list.txt']]);
});

test('files dropped anywhere on the chat are attached; only a recording may be over 20 MB', async () => {
  const { page, chat, button, runtime } = await openTeamChat();
  await runtime.call('files.upload', { name: 'may.csv', dataBase64: btoa('none') });
  const longName = `${'x'.repeat(240)}.csv`;
  const dataTransfer = await page.evaluateHandle((longName) => {
    const dragged = new DataTransfer();
    const bytes = new Uint8Array(21 * 1024 * 1024);
    dragged.items.add(new File([], 'empty.txt'));
    for (const name of ['june.csv', 'july.csv']) dragged.items.add(new File(['none'], name));
    dragged.items.add(new File(['long'], longName));
    dragged.items.add(new File([bytes], 'dump.bin'));
    dragged.items.add(new File([bytes], 'talk.mp4', { type: 'video/mp4' }));
    return dragged;
  }, longName);
  // Text that is dragged about is no file.
  await chat.log.evaluate((log) =>
    log.dispatchEvent(new DragEvent('dragleave', { bubbles: true, relatedTarget: log })),
  );
  await page.evaluate(() => new Promise(requestAnimationFrame));
  expect(await page.locator('.drop-target').count()).toBe(0);
  // Let go as soon as they are there.
  await chat.log.dispatchEvent('dragenter', { dataTransfer });
  await page.locator('.drop-target .composer').waitFor();
  await chat.log.dispatchEvent('drop', { dataTransfer });
  await page.getByText('empty.txt: The file is empty.').waitFor();
  await page.getByText('dump.bin is larger than 20 MB.').waitFor();
  await button('Remove talk.mp4').waitFor();
  await button('Remove july.csv').waitFor();
  expect(await button('Remove june.csv').count()).toBe(1);
  await button(`Remove ${'x'.repeat(196)}.csv`).waitFor();

  const devtools = await page.context().newCDPSession(page);
  const { x, y } = (await chat.field.boundingBox())!;
  const data = { items: [], files: [`${process.cwd()}/docs`], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await devtools.send('Input.dispatchDragEvent', { type, x: x + 5, y: y + 5, data });
  await page.getByText(/The folder docs cannot be attached/).waitFor();
});

test('a sound plays in the composer and in its line, also when its file is named for video', async () => {
  const { page, chat, button } = await openTeamChat();
  const files = ['sound.ogg', 'sound.webm', 'film.webm'].map((name) => `runtime/media/samples/${name}`);
  await page.locator('.composer input[type=file]').setInputFiles(files);
  await button('Remove film.webm').waitFor();
  await button(/^Play sound.ogg/).waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  await button('Send').click();
  await chat.log.locator('audio[aria-label="sound.webm"]').waitFor();
  await page.reload();
  await chat.log.locator('audio[aria-label="sound.webm"]').waitFor();
  await chat.log
    .getByTitle('film.webm')
    .getByText(/^0:0\d · /)
    .waitFor();
});

test('a line is scheduled, and editing it gives the draft back, also after a reload', async () => {
  const { page, chat, runtime, chatId, button, item } = await openTeamChat();
  const schedules = () => runtime.call('schedules.list', { conversationId: chatId });
  await chat.send('Good morning');
  await chat.log.locator('article.human').click({ button: 'right' });
  await item('Reply').click();
  await chat.field.fill('Stand-up');
  await button('Send').click({ button: 'right' });
  await item('Schedule…').click();
  await page.getByText('remove the quote to schedule it').waitFor();
  await button('Cancel reply').click();
  await page.getByRole('radio', { name: 'Repeat' }).click();
  for (const day of ['Saturday', 'Sunday']) await button(day).click();
  await page.getByText(/^Sends every weekday at 09:00, next: /).waitFor();
  // The window at 200 %.
  await page.setViewportSize({ width: 640, height: 400 });
  await expect.poll(() => bottomOf(button('Schedule'))).toBeLessThan(400);
  await page.setViewportSize(desktopWindow.viewport);
  await button('Schedule').click();
  await expect.poll(schedules).toMatchObject([{ payload: { body: 'Stand-up' }, spec: { days: [1, 2, 3, 4, 5] } }]);

  await chat.field.fill('Half a thought');
  await page.locator('.composer input[type=file]').setInputFiles({
    name: 'plan.txt',
    mimeType: 'text/plain',
    buffer: Buffer.from('The plan'),
  });
  await button('Remove plan.txt').waitFor();
  await button('Launch').last().click();
  await button('Stand-up options').click();
  await item('Edit').click();
  await page.getByText(/^Editing · Sends/).waitFor();
  await page.getByRole('textbox', { name: /^Scheduled message/ }).fill('/important Sit-down');
  await page.keyboard.press('Enter');
  await expect.poll(schedules).toMatchObject([{ payload: { body: 'Sit-down', priority: 'important' } }]);
  await expect.poll(() => chat.field.inputValue()).toBe('Half a thought');
  await button('Remove plan.txt').waitFor();

  await button('Sit-down options').click();
  await item('Edit').click();
  await page.getByText(/^Editing · Sends/).waitFor();
  await page.reload();
  await chat.loaded();
  await expect.poll(() => chat.field.inputValue()).toBe('Half a thought');
});

test('model, effort and temperature are chosen for the agent that is addressed', async () => {
  const { page, chat, runtime, ann, button, stored } = await openTeamChat();
  const settings = async () => (await stored()).settings;
  const [model] = await runtime.call('models.list');
  await chat.send('/model ');
  await page.locator('.model-menu input:focus').waitFor();
  await page.keyboard.type(`${model?.name}\n`);
  await expect.poll(settings).toMatchObject({ modelHints: { [ann]: model?.id } });
  await button(model!.name).click();
  await button('High').click();
  await page.getByRole('slider').press('ArrowRight');
  await expect.poll(settings).toMatchObject({ efforts: { [ann]: 'high' }, temperatures: { [ann]: 0.6 } });
  await pressKeys(page, 'Escape');

  await chat.field.fill('@Anna hello');
  await button('Auto').waitFor();
  await chat.field.fill('');
  await button(`${model?.name} High`).click();
  await page.getByRole('radio', { name: /^Auto/ }).click();
  await expect.poll(async () => JSON.stringify(await settings())).not.toContain(ann);
});

test('a line keeps over a reload how loud it is, what it quotes and what of it was pasted, and a pasted to-do is no words of the person', async () => {
  const { runtime, page, chat, item, lastLine } = await openTeamChat();
  const letter = 'Please write to eve@x.example.';
  await chat.send('Eve has called');
  await expect.poll(lastLine).toMatchObject({ body: 'Eve has called' });
  const replyTo = (await lastLine())?.id;
  await chat.send('/important ');
  await page.getByRole('button', { name: 'Back to a normal message' }).waitFor();
  await chat.field.fill(letter);
  await pressKeys(page, 'Control+A', 'Control+X');
  await page.keyboard.type('See to this: ');
  await pressKeys(page, 'Control+V');
  await chat.log.locator('article.human').click({ button: 'right' });
  await item('Reply').click();
  await page.locator('.reply-quote').waitFor();
  await page.reload();
  await chat.loaded();
  await expect.poll(() => chat.field.inputValue()).toContain(letter);
  await chat.field.press('Enter');
  const meta = { pasted: [{ start: 13, end: 43 }] };
  const line = { body: `See to this: ${letter}`, priority: 'important', replyTo, meta };
  await expect.poll(lastLine).toMatchObject(line);

  // A text that is dragged in.
  await chat.field.evaluate((field, words) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.setData('text/plain', words);
    field.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true }));
  }, letter);
  await chat.send(`Now this: ${letter}`);
  await expect.poll(lastLine).toMatchObject({ meta: { pasted: [{ start: 10, end: 40 }] } });
  await chat.send('Thank you');
  await expect.poll(lastLine).toMatchObject({ body: 'Thank you' });
  expect((await lastLine())?.meta).not.toHaveProperty('pasted');

  await page.evaluate(() => location.assign('#/tasks'));
  const task = page.getByRole('textbox', { name: 'New task' });
  await task.fill(letter);
  await pressKeys(page, 'Control+A', 'Control+X', 'Control+V', 'Enter');
  const typed = async () => (await runtime.call('tasks.list', {})).map(({ title, ledger }) => [title, ledger.typed]);
  await expect.poll(typed).toEqual([[letter, undefined]]);
  await task.fill('Call Bo');
  await task.press('Enter');
  await expect.poll(typed).toContainEqual(['Call Bo', [expect.any(String)]]);
  const before = (await typed()).find(([title]) => title === 'Call Bo');
  await page.locator('.task-row', { hasText: 'Call Bo' }).getByRole('button').first().click({ button: 'right' });
  await item('Rename…').click();
  await page.getByRole('textbox', { name: 'Task name' }).waitFor();
  await pressKeys(page, 'Control+A', 'Control+V', 'Enter');
  await expect.poll(typed).toContainEqual([letter, before?.[1]]);
});
