import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { EventBus } from '../../storage/event-bus.ts';
import { sample } from '../samples.test-support.ts';
import { FileRepo } from '../store/file-repo.ts';
import { mediaCompany } from './library.test-support.ts';
import { MediaService } from './media-service.ts';
import { thumbsFolder } from './thumbnails.ts';
import { mediaBlock } from './tool-media.ts';
import { previewNeed } from './video-previews.ts';

const picture = { mime: 'image/jpeg', data: Buffer.from('small'), width: 16, height: 9 };
/** One second of film that weighs 6 MB. */
const heavyFilm = (fill = 0) => Buffer.concat([sample('film.mp4'), Buffer.alloc(6 * mebibyte, fill)]);

test('a stored file gets a row, then the chat of its line and its facts, each announced', async () => {
  const { services, heard, post, marasChat } = await mediaCompany();
  const events = heard('media.upserted');
  await post('letter.pdf');
  await post('sound.mp4');
  expect(events.map(({ kind, conversationId, pages }) => [kind, conversationId, pages]).slice(0, 3)).toEqual([
    ['document', undefined, undefined],
    ['document', marasChat, undefined],
    ['document', marasChat, 1],
  ]);
  expect(await callMethod(services, 'media.list', { kind: 'audio' })).toMatchObject([
    { durationMs: expect.any(Number) },
  ]);
  expect(await callMethod(services, 'media.list', { fileIds: [] })).toEqual([]);
});

test('a search that is read on to its end begins no second one for less', async () => {
  const { services, post } = await mediaCompany();
  const fox = await post('red fox.png', { bytes: sample('picture.png') });
  await post('red car.jpg', { bytes: sample('picture.jpg') });
  const found = (text: string, skip?: number) =>
    services.media.library.list({ text, skip }).map(({ fileId }) => fileId);
  expect([found('red fox'), found('red fox', 1), found('red boat').length]).toEqual([[fox.fileId], [], 2]);
});

test('facts that a crash left out are found at the next start', async () => {
  const { services, post } = await mediaCompany();
  services.media.stop();
  const { fileId } = await post('sound.wav');
  expect(services.media.library.get(fileId)?.durationMs).toBeUndefined();
  services.media = new MediaService(services);
  services.media.start();
  await services.media.idle();
  expect(services.media.library.get(fileId)?.durationMs).toBeGreaterThan(0);
});

test('a file belongs to its chat though a crash kept its line from being announced', async () => {
  const { services, post, marasChat } = await mediaCompany();
  const deaf = vi.spyOn(EventBus.prototype, 'emit').mockImplementation(() => {});
  const { fileId } = await post('picture.png');
  deaf.mockRestore();
  expect(services.media.library.get(fileId)?.conversationId).toBeUndefined();
  services.media = new MediaService(services);
  services.media.start();
  await services.media.idle();
  expect(services.media.library.get(fileId)?.conversationId).toBe(marasChat);
});

test('a description is cleaned, found, announced only when it changes, and can be cleared', async () => {
  const { services, heard, post } = await mediaCompany();
  const { fileId } = await post('picture.png');
  const events = heard('media.upserted');
  const describe = (change: object) => callMethod(services, 'media.describe', { fileId, ...change });
  await describe({ description: ' A\r\n\n\n\nbeach ' });
  const row = await describe({ tags: ['#Cat', 'cat', ' cat  photo '] });
  expect(row).toMatchObject({ description: 'A\n\nbeach', tags: ['Cat', 'cat photo'], describedBy: 'human' });
  await describe({ tags: ['Cat', 'cat photo'] });
  expect(events).toHaveLength(2);
  expect(await callMethod(services, 'media.list', { text: 'photo' })).toEqual([row]);
  expect(await describe({ description: '', tags: [] })).not.toHaveProperty('describedBy');
});

test('a file is deleted only with all its lines, and not while something else uses it', async () => {
  const { services, post, say, marasChat, theosChat } = await mediaCompany();
  services.host.media = { image: async () => picture };
  const { fileId, lineId } = await post('picture.png');
  const other = await services.files.put(sample('picture.jpg'), 'b.jpg');
  const blocks = [fileId, other.id].map((id) => mediaBlock({ fileId: id, kind: 'image' }));
  const second = say(theosChat, blocks.join('\n'));
  expect(services.media.library.get(other.id)?.conversationId).toBe(theosChat);
  await services.media.thumb(fileId);
  expect(await callMethod(services, 'media.uses', { fileId })).toMatchObject({
    messages: [{ conversationId: marasChat, chat: 'Launch', preview: 'Here is picture.png' }, { id: second.id }],
    alongside: [{ fileId: other.id, name: 'b.jpg' }],
  });

  const remove = (...messageIds: string[]) => callMethod(services, 'media.delete', { fileId, messageIds });
  await expect(remove(lineId)).rejects.toThrow('This file is still in 2 messages.');
  const settingsFile = join(services.paths.data, 'settings.json');
  writeFileSync(settingsFile, JSON.stringify({ picture: fileId }));
  await expect(remove(lineId, second.id)).rejects.toThrow(
    'still used by your profile or settings. Remove it there first.',
  );
  expect(services.chats.message(lineId)?.attachments).toHaveLength(1);
  writeFileSync(settingsFile, '{}');
  await remove(lineId, second.id);
  expect([services.files.get(fileId), readdirSync(thumbsFolder(services))]).toEqual([undefined, []]);
});

test('the methods show an agent of another chat, a member and an outsider nothing', async () => {
  const { services, post, theo, mara, ann, marasChat } = await mediaCompany();
  services.host.media = { image: async () => picture };
  const { fileId, lineId } = await post('picture.png');
  const calls = {
    'media.thumb': {},
    'media.uses': {},
    'media.keep': {},
    'media.describe': { description: 'x' },
    'media.delete': { messageIds: [lineId] },
  };
  for (const scope of [callers.agent(theo), callers.colleague(ann), callers.outsider(marasChat)]) {
    expect(await callMethod(services, 'media.list', { fileIds: [fileId] }, scope).catch(() => [])).toEqual([]);
    for (const [method, more] of Object.entries(calls)) {
      await expect(callMethod(services, method, { fileId, ...more }, scope)).rejects.toThrow();
    }
  }
  expect(await callMethod(services, 'media.thumb', { fileId }, callers.agent(mara))).toMatchObject({
    mime: 'image/jpeg',
  });
});

test('a thumbnail is made once, a busy host is asked again later, and a bad file never', async () => {
  const { services, post } = await mediaCompany();
  const [png, jpg, pdf] = [await post('picture.png'), await post('picture.jpg'), await post('sheet.xlsx')];
  const thumb = ({ fileId }: { fileId: string }) => services.media.thumb(fileId);
  expect(await thumb(png)).toBeNull();
  const image = vi.fn(async () => picture);
  services.host.media = { image };
  image
    .mockRejectedValueOnce(new OstrelError('conflict', 'Busy.'))
    .mockRejectedValueOnce(new OstrelError('bad_request', 'Bad.'));
  expect([await thumb(png), await thumb(jpg), await thumb(png), await thumb(pdf)]).toEqual([null, null, null, null]);
  services.clock.advance(61_000);
  const made = { mime: 'image/jpeg', dataBase64: picture.data.toString('base64') };
  expect([...(await Promise.all([thumb(png), thumb(png), thumb(jpg)])), await thumb(png)]).toEqual([
    made,
    made,
    null,
    made,
  ]);
  expect(image).toHaveBeenCalledTimes(3);

  writeFileSync(join(thumbsFolder(services), 'stray.txt'), '');
  // As a crash between the two would leave it: the row is gone, the thumbnail is not.
  new FileRepo(services.db).remove(png.fileId);
  expect([await thumb(png), await services.media.thumbs.sweep()]).toEqual([null, 2]);
});

test.each([
  [5, 60_000, 1080, 'small'],
  [100, undefined, 1080, 'unknown'],
  [900, 901_000, 1080, 'long'],
  [100, 600_000, 1080, 'light'],
  [25, 60_000, 720, 'light'],
  [25, 60_000, 1080, 'needed'],
  [40, 60_000, 480, 'needed'],
])('a video of %i MB, %s ms and %i lines is "%s"', (megabytes, durationMs, height, need) => {
  expect(previewNeed({ size: megabytes * mebibyte, durationMs, width: 1920, height })).toBe(need);
});

test('a heavy video gets a preview, which is no media of its own and gives the thumbnail', async () => {
  const { services, post } = await mediaCompany();
  const file = join(services.paths.temp, 'made.tmp');
  const preview = vi.fn(async () => {
    writeFileSync(file, sample('film.webm'));
    return { file, mime: 'video/webm', width: 48, height: 32 };
  });
  const keyframes = vi.fn(async () => ({
    frames: [{ ...picture, atMs: 0, scene: false }],
    durationMs: 1,
    width: 1,
    height: 1,
  }));
  services.host.media = { preview, keyframes };
  preview.mockRejectedValueOnce(new OstrelError('conflict', 'Busy.'));
  const { fileId } = await post('My: film.mp4', { bytes: heavyFilm() });
  services.media.arrived(fileId);
  await services.media.idle();

  const [{ previewFileId = '' } = {}, ...others] = services.media.library.list();
  expect([services.files.get(previewFileId)?.name, others]).toEqual(['My_ film-preview.webm', []]);
  expect(existsSync(join(services.paths.temp, 'My_ film-preview.webm'))).toBe(false);
  await services.media.thumb(fileId);
  expect(keyframes).toHaveBeenCalledWith({ fileId: previewFileId, frames: 1, edge: 160 });

  const twin = await post('twin.mp4', { bytes: heavyFilm(1) });
  expect(services.media.library.get(twin.fileId)?.previewFileId).toBeUndefined();
  preview.mockClear().mockRejectedValue(new Error('crashed'));
  services.media.arrived((await post('broken.mp4', { bytes: heavyFilm(2) })).fileId);
  await services.media.idle();
  expect(preview).toHaveBeenCalledOnce();
});
