import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { StatusType } from '../../common/records/message.ts';
import { dayMs } from '../../common/time/durations.ts';
import { colleagueToken } from '../support/colleague.ts';
import { sampleLine } from '../support/sample-line.ts';
import { linkableFolder } from '../support/temp-folder.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { focusedName, newProfile, phoneScreen, pressKeys, screens, signInAddress } from './browser.ts';
import { ChatPage, openFirstChat, storedBodies } from './chat-page.ts';

const picture = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 4 3"><path fill="teal" d="M0 3 2 0 4 3z"/></svg>';

const files = [
  ['hall.svg', 'image/svg+xml', picture],
  ['plan.md', 'text/markdown', '# Seating'],
  ['a.bin', 'application/octet-stream', '\0\x01'],
] as const;

async function postWithFiles({ runtime, chatId, chat }: Awaited<ReturnType<typeof openFirstChat>>, body: string) {
  const attachments = await Promise.all(
    files.map(async ([name, mime, text]) => {
      const { id, size } = await runtime.call('files.upload', { name, mime, dataBase64: btoa(text) });
      return { fileId: id, name, mime, size };
    }),
  );
  const line = await runtime.call('messages.send', { conversationId: chatId, body, attachments });
  await chat.log.getByRole('img', { name: 'hall.svg' }).waitFor();
  return line;
}

test('the keyboard alone edits and deletes a line, and passes the list in a few steps', async () => {
  const { runtime, chatId, page, chat } = await openFirstChat({ paused: true });
  for (const body of ['one', 'two', '```\ncode\n```', 'four']) await chat.send(body);
  await expect.poll(() => chat.settled()).toHaveLength(4);
  const list = page.getByRole('region', { name: 'Messages' });
  const choose = async (name: string) => {
    await pressKeys(page, 'Tab', 'Tab', 'Tab', 'Enter');
    await page.getByRole('menuitem', { name }).press('Enter');
  };

  await list.focus();
  await pressKeys(page, 'ArrowUp', 'ArrowUp', 'ArrowUp', 'ArrowUp', 'Tab', 'Tab', 'Tab');
  expect(await focusedName(page)).toBe('More');
  await pressKeys(page, 'Tab');
  expect(await page.locator('.chat-foot :focus').count()).toBe(1);

  await list.focus();
  await pressKeys(page, 'Tab');
  await choose('Edit');
  await page.getByRole('textbox', { name: 'Edit message' }).pressSequentially('teen');
  await pressKeys(page, 'Control+Enter');
  await chat.log.getByText('edited', { exact: true }).waitFor();
  await chat.log.locator('article:focus').waitFor();
  expect((await storedBodies(runtime, chatId)).at(-1)).toBe('fourteen');

  await pressKeys(page, 'ArrowUp', 'ArrowUp');
  await choose('Delete');
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).press('Enter');
  await expect.poll(() => chat.settled()).toEqual(['one', 'code', 'fourteen']);
});

test('the menu makes a task and keeps a reason; files and paths open in the side pane', async () => {
  const opened = await openFirstChat({ paused: true });
  const { runtime, page, chat } = opened;
  const notes = join(linkableFolder(), 'notes.txt');
  writeFileSync(notes, 'Forty guests');
  await postWithFiles(opened, `Book the hall\n\nSee ${notes}.`);
  const choose = async (name: string) => {
    await chat.log.getByText('Book the hall').click({ button: 'right' });
    await page.getByRole('menuitem', { name }).click();
  };
  const dialog = page.getByRole('dialog');

  await choose('Remember why…');
  await dialog.getByRole('textbox').fill('Short is kind');
  await dialog.getByRole('button', { name: 'Keep' }).click();
  await page.getByText('Remembered', { exact: true }).waitFor();
  const { items } = await runtime.call('knowledge.list', { scope: 'reference' });
  expect(items.map(({ title }) => title)).toContain('Reason: Short is kind');
  await choose('Remember why…');
  await expect.poll(() => dialog.getByRole('textbox').inputValue()).toBe('Short is kind');
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  await choose('Open plan.md');
  await page.getByRole('tabpanel').getByRole('heading', { name: 'Seating' }).waitFor();
  await chat.log.getByRole('link', { name: /notes\.txt/ }).press('Enter');
  await expect.poll(() => page.getByRole('textbox', { name: 'File text' }).inputValue()).toBe('Forty guests');
  const [download] = await Promise.all([page.waitForEvent('download'), chat.log.getByTitle('a.bin').click()]);
  expect(download.suggestedFilename()).toBe('a.bin');
  await choose('New task from this message');
  await page.getByText(/✓ Task → .*Book the hall/).waitFor();
});

test('an important question stands above the composer, and a swipe replies', async () => {
  const { link, page, chat } = await openFirstChat({ screen: phoneScreen });
  const send = async (text: string) => {
    await chat.field.fill(text);
    await page.getByRole('button', { name: 'Send', exact: true }).last().tap();
  };
  await send(
    '[[ui:{"type":"choice","question":"Which hall shall I book?","why":"Both are free on 12 March, and I book the one you pick.","options":["Dock","Foundry"],"important":true}]]',
  );
  const strip = page.getByRole('region', { name: 'Important question' });
  await strip.getByRole('button', { name: 'Foundry' }).waitFor();

  const row = chat.log.locator('article.agent').last();
  const { x, y } = (await row.boundingBox())!;
  const touch = await page.context().newCDPSession(page);
  for (const [type, dx] of [
    ['touchStart', 0],
    ['touchMove', 40],
    ['touchMove', 100],
    ['touchEnd', 100],
  ] as const) {
    const touchPoints = type === 'touchEnd' ? [] : [{ x: x + 60 + dx, y: y + 12 }];
    await touch.send('Input.dispatchTouchEvent', { type, touchPoints });
  }
  const replyTo = await row.getAttribute('data-message-id');
  await page.getByText('Replying to Manager').waitFor();
  await page.getByRole('button', { name: 'Cancel reply' }).tap();
  await strip.getByRole('button', { name: 'Foundry' }).tap();
  await expect.poll(() => chat.field.inputValue()).toBe('Foundry');
  await send('That one');
  await expect.poll(() => link.sent('messages.send').at(-1)?.params).toMatchObject({ body: 'That one', replyTo });
});

test('a member may change only their own lines, and gets no file of the PC', async () => {
  const { runtime, agentId } = await openFirstChat({ paused: true });
  const { id: personId } = await runtime.call('people.save', { name: 'Max' });
  const { id: conversationId } = await runtime.call('chats.create', {
    title: 'Us',
    agentIds: [agentId],
    people: [personId],
  });
  await runtime.call('messages.send', { conversationId, body: 'Look at /etc/hosts' });
  const page = await (await newProfile()).newPage();
  await page.goto(
    signInAddress({ url: runtime.url, token: colleagueToken(runtime, personId) }, `/chat/${conversationId}`),
  );
  const chat = new ChatPage(page);
  await chat.send('Mine');
  await expect.poll(() => chat.settled()).toEqual(['Mine']);
  const menuOf = async (row: string) => {
    await chat.log.locator(row).getByRole('button', { name: 'More' }).click();
    await page.getByRole('menu').waitFor();
    const items = await page.getByRole('menuitem').allTextContents();
    await pressKeys(page, 'Escape');
    return items;
  };
  expect(await menuOf('article.human')).toEqual(expect.arrayContaining(['Reply', 'Edit', 'Delete']));
  expect((await menuOf('article.person')).join()).not.toMatch(/Edit|Delete|Remember/);
  await chat.log.getByRole('link', { name: '/etc/hosts' }).click();
  await page.getByText(/Could not open hosts.*opens for its owner alone/).waitFor();
});

test.each(screens)('every kind of row can be read and reached: $name', async ({ screen }) => {
  const opened = await openFirstChat({ paused: true, screen });
  const { runtime, chatId: conversationId, agentId, link, page, chat } = opened;
  const task = await runtime.call('tasks.create', { title: 'Book the hall', to: 'me' });
  const first = await postWithFiles(opened, 'Find a place for the launch evening.');
  const status = (type: StatusType, text: string, details = {}) => ({
    kind: 'status' as const,
    meta: { status: { type, text, details } },
  });
  const lines = [
    {
      replyTo: first.id,
      body: `Three fit, see ${task.id}, /home/ann/launch/venues.csv and [dock.test](https://evil.test).`,
    },
    { body: '```mermaid\ngraph LR\nAsk --> Visit --> Book\n```' },
    status('note', 'Renamed'),
    {
      ...status('schedule_created', 'Scheduled · Call back', { nextAt: Date.now() }),
      createdAt: Date.now() - 3 * dayMs,
    },
    status('note', 'Forty people, near the station.', { quote: { conversationId, messageId: first.id } }),
    { body: `The key is sk-proj-${'a1B2'.repeat(10)}` },
    { body: '', state: 'failed' as const, meta: { error: 'Too long.', modelContextRequired: 9000 } },
  ];
  for (const [index, line] of lines.entries())
    link.push(
      'message.created',
      sampleLine(100 + index, { conversationId, authorId: agentId, createdAt: Date.now(), ...line }),
    );
  const planned = /Scheduled · [A-Z][a-z]{2} \d\d:\d\d · Call back/;
  for (const text of ['A key is hidden here', 'Choose model', 'You wrote', 'Book the hall', planned])
    await chat.log.getByText(text).waitFor();
  await chat.log.getByRole('img', { name: 'Diagram' }).waitFor();
  expect(await chat.log.textContent()).not.toContain('a1B2');
  expect(await seriousProblems(page)).toEqual([]);
  if (screen.hasTouch) expect(await smallTouchTargets(page, '.message-list')).toEqual([]);
});
