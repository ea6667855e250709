import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256Hex } from '../../machine/encodings.ts';
import { sample } from '../../runtime/media/samples.test-support.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { focusedName, newProfile, screens } from './browser.ts';
import { openChatWithFiles } from './pane-contents.ts';

/** The same film with an empty element at its end. */
const nextVersion = Buffer.concat([sample('film.webm'), Buffer.from([0xec, 0x80])]);

const files = {
  'plan.md': '---\nowner: Vera\n---\n# Launch\n\nDoors open at **18:00**.\n\n- Venue\n- Catering\n',
  'budget.csv': 'Item;Supplier;Cost in €\nVenue;Old Foundry;900\nCatering;Green Table;1.280,5\nReserve;;215\n',
  'page.html': '<style>h1{color:teal}</style><h1>Invitation</h1>',
  'photo.png': sample('picture.png'),
  'empty/.keep': '',
};

test.each(screens)('$name: a folder, its files, the library, a video and notes', async ({ screen }) => {
  const chat = await openChatWithFiles(files, await newProfile(screen));
  const { page, pane, button, says } = chat;
  async function isAccessible(): Promise<void> {
    expect(await seriousProblems(page)).toEqual([]);
    if (screen.hasTouch) expect(await smallTouchTargets(page, '.pane-content')).toEqual([]);
  }
  async function goTo(file: string): Promise<void> {
    await button(/^Path /).click();
    await page.getByRole('textbox', { name: 'Path' }).fill(chat.pathOf(file));
    await page.keyboard.press('Enter');
  }
  await chat.attach('intro v1.webm', 'video/webm', sample('film.webm'));
  await chat.attach('intro v2.webm', 'video/webm', nextVersion);
  await chat.chat.log.getByTitle('intro v1.webm').click();
  await expect.poll(() => button('v1').getAttribute('aria-pressed')).toBe('true');
  await isAccessible();
  await button('New tab').click();
  await button('Media').click();
  await says('intro v2.webm');
  const chooser = page.waitForEvent('filechooser');
  await button('Add files').click();
  await (await chooser).setFiles(chat.pathOf('photo.png'));
  await says('photo.png');
  const kept = () =>
    chat.runtime.withData((db) => db.all("SELECT 1 FROM kv WHERE ns = 'media.kept' AND length(key) = 64"));
  await expect.poll(() => kept().length).toBe(1);
  await isAccessible();
  await pane.getByRole('searchbox').fill('nothing');
  await says('No media found.');
  await button('New tab').click();
  await button('Notes').click();
  await pane.getByRole('textbox').fill('Ask the Dock about parking.');
  await isAccessible();

  await button('New tab').click();
  await button('Files').click();
  await goTo('');
  await button('empty').press('Enter');
  await button('.keep').waitFor();
  await expect.poll(() => focusedName(page)).toBe('Up');
  await page.keyboard.press('Enter');
  await button('plan.md').waitFor();
  await isAccessible();
  await button('budget.csv').click();
  expect(await pane.getByRole('cell', { name: '1.280,5' }).getAttribute('class')).toBe('number');
  await isAccessible();
  await goTo('plan.md');
  await pane.locator('pre', { hasText: 'owner: Vera' }).waitFor();
  await isAccessible();
  await goTo('plans.md');
  await says('plans.md was not found.');
  await isAccessible();
  await button('Create plans.md').click();
  await says('New file. Ctrl+S creates it');
  await page.keyboard.type('# New');
  await isAccessible();
  // Reading shows what was typed, saved or not.
  await button('Read').click();
  await isAccessible();
  await button('Save').click();
  await says('5 B');
  expect(chat.read('plans.md')).toBe('# New');
  await goTo('page.html');
  await pane.frameLocator('iframe').getByText('Invitation').waitFor();
  await goTo('photo.png');
  await says(/^This file is not text/);
  await isAccessible();
  await button('Show').click();
  await pane.getByRole('img', { name: 'photo.png' }).waitFor();
  await isAccessible();
  const picture = () => pane.getByRole('img', { name: 'photo.png' }).getAttribute('src');
  const before = await picture();
  // An agent paints over it.
  chat.write('photo.png', Buffer.concat([sample('picture.png'), Buffer.from([0])]));
  await expect.poll(picture, { timeout: 20_000 }).not.toBe(before);
});

test('a page shows the pictures that lie beside it', async () => {
  const { pane, open } = await openChatWithFiles({
    'trip/page.html': '<h1>Trip</h1><img src="photos/sea%20view.png">',
    'trip/photos/sea view.png': sample('picture.png'),
  });
  await open('trip/page.html');
  const photo = pane.frameLocator('iframe').locator('img');
  await expect.poll(() => photo.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(48);
});

test('a path in the address field opens what lies there, and no search engine hears of it', async () => {
  const { page, pane, button, editor, pathOf } = await openChatWithFiles({ 'pay/june.txt': 'gross' });
  const popUps: unknown[] = [];
  page.on('popup', (popUp) => popUps.push(popUp));
  await button('Side pane').click();
  await page.getByLabel('Website address').fill(pathOf('pay'));
  await button('Go to website').click();
  await pane.getByRole('button', { name: 'june.txt' }).click();
  await expect.poll(() => editor.inputValue()).toBe('gross');
  expect(popUps).toEqual([]);
});

test('an attached table shows as one, and of a PDF only the beginning, which says so', async () => {
  const { runtime, chat, chatId, page, pane, attach, says } = await openChatWithFiles({});
  await attach('budget.csv', 'text/csv', Buffer.from(files['budget.csv']));
  await chat.log.getByTitle('budget.csv').click();
  await pane.getByRole('cell', { name: 'Old Foundry' }).waitFor();
  // The same content came again under another name.
  const june = { name: 'june.csv', dataBase64: Buffer.from(files['budget.csv']).toString('base64') };
  const { id: fileId } = await runtime.call('files.upload', june);
  const attachments = [{ fileId, name: june.name }];
  await runtime.call('messages.send', { conversationId: chatId, body: '', attachments });
  await chat.log.getByTitle('june.csv').click();
  await says(/^june\.csv · /);
  await page.getByRole('tab', { name: 'june.csv', selected: true }).waitFor();
  await attach('letter.pdf', 'application/pdf', sample('letter.pdf'));
  // An agent has read it.
  runtime.withData((db) => db.run("UPDATE files SET text_preview = 'Office lease' WHERE name = 'letter.pdf'"));
  await chat.log.getByTitle('letter.pdf').click();
  await says('Office lease');
  await says('Its text begins like this. Download it to open it.');
});

test('versions of a video share the playhead, and a comment names the moment', async () => {
  const { chat, pane, button, attach } = await openChatWithFiles({});
  await attach('intro v1.webm', 'video/webm', sample('film.webm'));
  await attach('intro v2.webm', 'video/webm', nextVersion);
  await chat.log.getByTitle('intro v1.webm').click();
  const video = pane.locator('video');
  await expect.poll(() => video.evaluate((player: HTMLVideoElement) => player.readyState)).toBeGreaterThan(0);
  await video.evaluate((player: HTMLVideoElement) => (player.currentTime = 0.3));
  await button('Comment at 0:00.3').waitFor();
  await button('v2').click();
  await pane.getByText(/^intro v2/).waitFor();
  await chat.field.fill('Too dark');
  await button('Comment at 0:00.3').click();
  await expect.poll(() => chat.field.inputValue()).toBe('Too dark\n[intro v2.webm @ 0:00.3] ');
  await attach('intro v3.webm', 'video/webm', sample('film.webm').subarray(0, 60));
  await pane.getByText("This video can't be played here.").waitFor();
});

test('a file and a folder that load slowly or fail say so, and come by themselves', async () => {
  const { link, pane, editor, button, open, says } = await openChatWithFiles({ 'in/a.txt': 'there' });
  await open('in');
  let fail = () => {};
  const failure = new Promise<void>((resolve) => (fail = resolve));
  await button('a.txt').waitFor();
  link.refuse = async ({ method }) =>
    method.endsWith('Path') ? failure.then(() => ({ code: 'forbidden', message: 'No access.' })) : undefined;
  await button('a.txt').click();
  await pane.getByRole('status', { name: 'Loading file' }).waitFor();
  fail();
  await says('No access.');
  await button('Close a.txt').click();
  await says('No access.');
  link.refuse = () => undefined;
  await button('a.txt').click();
  await expect.poll(() => editor.inputValue()).toBe('there');
});

test('in Secure mode a tab that nobody opened stores no closed file', async () => {
  const { runtime, chatId, pane, button, says, pathOf } = await openChatWithFiles({ 'id.png': sample('picture.png') });
  await runtime.call('settings.update', { security: { mode: 'secure' } });
  const path = pathOf('id.png');
  const spaces = { [`chat:${chatId}`]: { tabs: [{ id: `media:${path}`, panel: 'media', path }] } };
  await button('Side pane').click();
  await button('Notes').waitFor();
  writeFileSync(join(runtime.data, 'side-tabs.json'), JSON.stringify({ version: 2, spaces }));
  await pane.page().getByRole('tab', { name: 'id.png' }).click();
  await says(`Agents may not read ${path}.`);
  expect(existsSync(join(runtime.data, 'blobs', sha256Hex(sample('picture.png')).slice(0, 2)))).toBe(false);
  await button('Show').click();
  await pane.getByRole('img', { name: 'id.png' }).waitFor();
});
