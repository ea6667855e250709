import { existsSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { mebibyte } from '../../common/sizes.ts';
import { sha256Hex } from '../../machine/encodings.ts';
import { imageSize } from '../../machine/files/image-size.ts';
import { transcriptionProvider } from '../../runtime/media/hearing/hearing.test-support.ts';
import { sample } from '../../runtime/media/samples.test-support.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { openScriptedChat, uiFences } from './scripted-chat.ts';

test('files go from the composer to the model, and the one that its answer names opens and stays', async () => {
  const { runtime, chatId, page, chat, model, button, runsAre } = await openScriptedChat();
  const names = ['letter.pdf', 'talk.pptx', 'picture.png', 'sound.wav'];
  await page.locator('.composer input[type=file]').setInputFiles(names.map((name) => `runtime/media/samples/${name}`));
  for (const name of names) await page.getByRole('button', { name: `Remove ${name}` }).waitFor();
  model.reply(
    [{ tool: 'files.write', args: { path: 'summary.txt', content: 'All is well.' } }],
    uiFences({ type: 'file', path: 'summary.txt' }),
  );
  await chat.send('Read these');
  await runsAre('done');
  for (const part of [
    'The rent is 900 €.',
    'Keys on Monday',
    sample('picture.png').toString('base64'),
    '[Audio: sound.wav]',
  ]) {
    expect(model.requests[0]?.raw).toContain(part);
  }

  await button('Open').click();
  await expect.poll(() => page.getByRole('textbox', { name: 'File text' }).inputValue()).toBe('All is well.');
  rmSync(join(runtime.data, 'workspace', 'summary.txt'));
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    button(/Download|Save/)
      .last()
      .click(),
  ]);
  expect(readFileSync(await download.path(), 'utf8')).toBe('All is well.');

  const { dir } = await runtime.call('chats.export', { conversationIds: [chatId] });
  for (const name of names) expect(readFileSync(join(dir, 'files', sha256Hex(sample(name))))).toEqual(sample(name));
  expect(runtime.problems()).toEqual([]);
});

test('a file too large for the page is saved whole', async () => {
  const { runtime, chatId, page, chat } = await openScriptedChat();
  const path = join(tempFolder(), 'trip.zip');
  writeFileSync(path, 'PK\x03\x04');
  truncateSync(path, 26 * mebibyte);
  const { id: fileId } = await runtime.call('files.uploadPath', { path });
  await runtime.call('messages.send', { conversationId: chatId, body: 'Here', attachments: [{ fileId }] });
  const [download] = await Promise.all([page.waitForEvent('download'), chat.log.getByTitle('trip.zip').click()]);
  expect(statSync(await download.path()).size).toBe(26 * mebibyte);
});

test('a large photo stays whole, and its agent sees a smaller copy without the desktop app', async () => {
  const { runtime, page, chat, model, runsAre } = await openScriptedChat();
  const photo = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 3000, height: 4000 });
    canvas.getContext('2d')?.fillRect(0, 0, 1500, 4000);
    return canvas.toDataURL('image/jpeg');
  });
  const buffer = Buffer.from(photo.slice(photo.indexOf(',')), 'base64');
  const input = page.locator('.composer input[type=file]');
  await input.first().setInputFiles({ name: 'IMG_1.jpg', mimeType: 'image/jpeg', buffer });
  await page.getByRole('button', { name: 'Remove IMG_1.jpg' }).waitFor();
  model.reply('A wall.');
  await chat.send('What is this?');
  await runsAre('done');
  const [, seen = ''] = /data:image\/jpeg;base64,([\w+/=]+)/.exec(model.requests[0]?.raw ?? '') ?? [];
  expect(imageSize(Buffer.from(seen, 'base64'), 'image/jpeg')).toEqual({ width: 1176, height: 1568 });
  expect(await runtime.call('files.get', { id: sha256Hex(buffer) })).toMatchObject({ size: buffer.length });
});

test('in Secure mode a closed file that a block names is copied only when the person asks to see it', async () => {
  const { runtime, chat, button, agentWrites } = await openScriptedChat();
  await runtime.call('settings.update', { security: { mode: 'secure' } });
  const [closed, open] = [join(tempFolder(), 'passport.png'), join(runtime.data, 'workspace', 'draft.jpg')];
  writeFileSync(closed, sample('picture.png'));
  writeFileSync(open, sample('picture.jpg'));
  await agentWrites(uiFences({ type: 'media', src: closed, caption: 'Closed' }, { type: 'review', src: open }));

  await chat.log.locator('.ask-frame figure img').waitFor();
  await chat.log.getByText(`Agents may not read ${closed}.`).waitFor();
  const id = sha256Hex(sample('picture.png'));
  expect(existsSync(join(runtime.data, 'blobs', id.slice(0, 2), id.slice(2, 4), id))).toBe(false);
  await button('Show picture').click();
  await chat.log.getByRole('img', { name: 'Closed' }).waitFor();
});

test('a voice note that could not be heard is transcribed again by a press', async () => {
  const { runtime, page, chat, button } = await openScriptedChat();
  await page.locator('.composer input[type=file]').setInputFiles('runtime/media/samples/sound.wav');
  await page.getByRole('button', { name: 'Remove sound.wav' }).waitFor();
  await page.getByRole('button', { name: 'Send', exact: true }).click();
  await button('Transcribe again').click();
  await page.getByText('Dictation not transcribed').waitFor();

  const provider = await transcriptionProvider();
  await runtime.call('accounts.add', { provider: 'compatible', baseUrl: provider.baseUrl, apiKey: provider.key });
  await expect
    .poll(() => runtime.call('models.uses'))
    .toContainEqual(expect.objectContaining({ use: 'stt', state: 'ready' }));
  await button('Transcribe again').click();
  await chat.log.getByText('Hello there.').waitFor();
  await expect.poll(() => button(/Transcrib/).count()).toBe(0);
});
