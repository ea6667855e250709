import { expect, test } from 'vitest';
import { sample } from '../../runtime/media/samples.test-support.ts';
import { colleagueToken } from '../support/colleague.ts';
import { newProfile, openPage, signInAddress } from './browser.ts';
import { desktopProcess } from './desktop-process.ts';
import { FaultyLink } from './faulty-link.ts';
import { openChatWithFiles } from './pane-contents.ts';

test("typed text outlasts an agent's change, a closed tab, a move to the chat's own tabs and a failed save", async () => {
  const { page, link, pane, editor, button, open, says, read, write } = await openChatWithFiles({ 'a.txt': 'one\r\n' });
  await open('a.txt');
  await expect.poll(() => editor.inputValue()).toBe('one\n');
  write('a.txt', 'two\r\n');
  await says('Changed on disk, reloaded · 5 B');
  await editor.press('Control+End');
  await page.keyboard.type('mine');
  write('a.txt', 'three\r\n');
  await says('Changed on disk. Ctrl+S keeps your text');
  // It would lack what was typed.
  expect(await button('Download').isDisabled()).toBe(true);

  await button('Close a.txt').click();
  await open('a.txt');
  await expect.poll(() => editor.inputValue()).toBe('two\nmine');
  link.refuse = ({ method }) =>
    method === 'files.writePath' ? { code: 'internal', message: 'Disk full.' } : undefined;
  await editor.press('Control+s');
  await says('Disk full.');
  const leaving = page.waitForEvent('dialog');
  await page.evaluate(() => void setTimeout(() => location.reload()));
  await (await leaving).dismiss();
  link.refuse = () => undefined;
  await editor.press('Control+s');
  await pane.getByRole('img', { name: 'Saved', exact: true }).waitFor();
  expect(read('a.txt')).toBe('two\r\nmine');

  await editor.fill('moved along');
  await page.getByRole('tab', { name: 'a.txt' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Keep beside this chat only' }).click();
  expect(await editor.inputValue()).toBe('moved along');
  await editor.press('Control+s');
  await expect.poll(() => read('a.txt')).toBe('moved along');
  await editor.fill('typed later');
  await button('Close a.txt').click();
  await open('a.txt');
  await expect.poll(() => editor.inputValue()).toBe('typed later');

  write('a.txt', 'four');
  await button('Reload').click();
  await button('Cancel').click();
  expect(await editor.inputValue()).toBe('typed later');
  await button('Reload').click();
  await button('Discard').click();
  await expect.poll(() => editor.inputValue()).toBe('four');
});

test('the app quits before a text is saved: the next window has it, until it is saved there', async () => {
  const { runtime, chatId, page, editor, open, read, write } = await openChatWithFiles({ 'a.txt': 'one' });
  await page.addInitScript(desktopProcess, runtime.token);
  await page.addInitScript(() => {
    const savers: (() => unknown)[] = [];
    const onPrepareRestart = (save: () => unknown) => void savers.push(save);
    Object.assign(globalThis.ostrel!, { onPrepareRestart });
    Object.assign(globalThis, { quit: () => Promise.all(savers.map((save) => save())) });
  });
  await page.reload();
  await open('a.txt');
  await expect.poll(() => editor.inputValue()).toBe('one');
  await editor.fill('one and mine');
  await page.evaluate('quit()');
  await page.close();
  write('a.txt', 'two');

  const next = await openPage(runtime, { route: `/chat/${chatId}`, profile: page.context() });
  const text = next.getByRole('textbox', { name: 'File text' });
  await expect.poll(() => text.inputValue()).toBe('one and mine');
  await next.getByText('Changed on disk. Ctrl+S keeps your text').waitFor();
  await text.press('Control+s');
  await expect.poll(() => read('a.txt')).toBe('one and mine');
  await next.getByRole('img', { name: 'Saved', exact: true }).waitFor();
  write('a.txt', 'three');
  await next.reload();
  await expect.poll(() => text.inputValue()).toBe('three');
});

test('notes follow others, and what was typed arrives after a closed tab and a lost link', async () => {
  const { runtime, chatId: conversationId, page, link, pane, button, says } = await openChatWithFiles({});
  const field = pane.getByRole('textbox', { name: 'Notes' });
  const stored = async () => (await runtime.call('notes.get', { conversationId })).text;
  await button('Side pane').click();
  await button('Notes').click();
  await says('Everyone in this chat can edit these notes.');
  await runtime.call('notes.save', { conversationId, text: 'Venue' });
  await expect.poll(() => field.inputValue()).toBe('Venue');
  await field.press('End');
  await page.keyboard.type(': Dock');
  await expect.poll(stored).toBe('Venue: Dock');
  await says(/^Updated by /);

  link.refuse = ({ method }) => (method === 'notes.save' ? { code: 'unavailable', message: 'Away.' } : undefined);
  await page.keyboard.type(', 18:00');
  await button('Close Launch · Max').click();
  await page.getByText('Notes not saved yet · Away.').waitFor();
  await link.cut();
  link.refuse = () => undefined;
  link.mend();
  await expect.poll(stored).toBe('Venue: Dock, 18:00');
});

test("a member edits the notes and sees the chat's files, but no path of the PC", async () => {
  const { runtime, personId, chatId, attach, pathOf } = await openChatWithFiles({ 'a.txt': 'private' });
  await attach('film.webm', 'video/webm', sample('film.webm'));
  await runtime.call('messages.send', { conversationId: chatId, body: pathOf('a.txt') });
  const profile = await newProfile();
  const link = await FaultyLink.into(profile);
  const page = await profile.newPage();
  await page.goto(signInAddress({ url: runtime.url, token: colleagueToken(runtime, personId) }, `/chat/${chatId}`));
  const button = (name: string) => page.getByRole('button', { name, exact: true });

  await page.getByRole('log').locator('[data-path]').click();
  await page.getByText('A file on the PC opens for its owner alone.').waitFor();
  await page.getByRole('log').getByTitle('film.webm').click();
  await expect
    .poll(() => page.locator('.pane-content video').evaluate((video: HTMLVideoElement) => video.duration))
    .toBeGreaterThan(0);
  const [download] = await Promise.all([page.waitForEvent('download'), button('Download').click()]);
  expect(download.suggestedFilename()).toBe('film.webm');
  await button('New tab').click();
  await button('Notes').click();
  await page.getByRole('textbox', { name: 'Notes' }).fill('From Max');
  await page.getByText(/^Updated by Max/).waitFor();
  expect(link.refusedByRuntime).toEqual([]);
});
