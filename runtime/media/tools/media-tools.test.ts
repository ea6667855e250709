import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { asObject, asText } from '../../../common/json.ts';
import { encodePng } from '../../../machine/png/png-codec.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { aModel } from '../../models/catalog/catalog.test-support.ts';
import { AttachmentTexts } from '../attachment-text.ts';
import { ReclaimQueue } from '../clean-up/reclaim-queue.ts';
import { mediaCompany } from '../library/library.test-support.ts';
import { thumbsFolder } from '../library/thumbnails.ts';
import { mediaBlock } from '../library/tool-media.ts';
import { pdfOf, sample } from '../samples.test-support.ts';
import { FileRepo } from '../store/file-repo.ts';

const picture = { mime: 'image/jpeg', data: sample('picture.jpg'), width: 48, height: 32 };
const widePng = (fill: number) =>
  encodePng({ width: 3136, height: 4, channels: 3, pixels: Buffer.alloc(3136 * 12, fill) });

async function withTools() {
  const company = await mediaCompany();
  const { services, mara, theo, marasChat, theosChat } = company;
  return {
    ...company,
    call: toolsOf(services, mara, { conversationId: marasChat }),
    theoCalls: toolsOf(services, theo, { conversationId: theosChat }),
  };
}

test('no tool gives an agent the media of another chat, by whichever name it asks', async () => {
  const { services, post, say, call, theoCalls, theo, marasChat, theosChat } = await withTools();
  services.host.media = { image: async () => picture };
  const { fileId } = await post('salaries.png', { bytes: sample('picture.png') });
  await call('media.describe', { fileId, description: 'The salaries' });
  await services.media.thumb(fileId);
  const link = join(services.paths.workspace, 'link.png');
  symlinkSync(services.files.path(fileId), link);
  say(theosChat, mediaBlock({ fileId, kind: 'image' }), { authorId: theo });

  const reference = `media:${fileId}#xywh=percent:0,0,50,50`;
  const attempts = [
    ...['view', 'look', 'transcribe', 'segments'].map((name) => [name, { fileId: reference }] as const),
    ['listen', { fileId, question: 'What?' }],
    ['describe', { fileId, description: 'Mine' }],
    ...[link, services.files.path(fileId), join(thumbsFolder(services), `${fileId}.jpg`)].map(
      (path) => ['view', { path }] as const,
    ),
  ] as const;
  for (const [name, args] of attempts) {
    expect((await theoCalls(`media.${name}`, args)).text).toMatch(/^I can only .* media of chats I am a member of/);
  }
  expect((await theoCalls('media.search', { query: 'salaries' })).structured).toMatchObject({ count: 0 });
  expect((await theoCalls('media.search', { chatId: marasChat })).isError).toBe(true);
  expect(JSON.stringify(theoCalls.items())).not.toContain('salaries.png');
  expect((await call('media.search', { query: 'salaries' })).structured).toMatchObject({ items: [{ fileId }] });
});

test('media.view shows a PDF page by page, but for one on which a stored value stands', {
  timeout: 60_000,
}, async () => {
  const { services, post, call } = await withTools();
  const pdf = pdfOf(['One', 'Code correct-horse-battery']);
  const path = join(services.paths.workspace, 'scan.pdf');
  writeFileSync(path, pdf);
  const { fileId } = await post('scan.pdf', { bytes: pdf });
  for (const file of [{ path }, { fileId }]) {
    const { content } = await call('media.view', file);
    expect(content).toMatchObject([{ text: expect.stringContaining('page 1 of 2') }, { mime: 'image/jpeg' }, {}]);
  }
  await services.secrets.save({ id: 'k', label: 'Door', kind: 'password', value: 'correct-horse-battery' });
  expect((await call('media.view', { path, page: 2 })).text).toMatch(/^Page 2 shows a stored secret/);
  expect((await call('media.view', { path, page: 3 })).text).toBe('This PDF has only 2 pages.');
});

test('an attached scan says how its pages can be seen', { timeout: 60_000 }, async () => {
  const { services, post } = await withTools();
  const scan = {
    ...(await post('scan.pdf', { bytes: pdfOf(['']) })),
    name: 'scan.pdf',
    mime: 'application/pdf',
    size: 1,
  };
  const texts = new AttachmentTexts(services);
  await texts.prepare([scan]);
  expect(texts.text(scan)).toEqual({ note: expect.stringContaining('media.view shows its pages') });
});

test('files.read shows the text of a stored document to those who may use the file', async () => {
  const { services, post, call, theoCalls } = await withTools();
  const { fileId } = await post('lease.docx', { bytes: sample('letter.docx') });
  const path = services.files.path(fileId);
  expect((await call('files.read', { path, fromLine: 3, lines: 1 })).text).toBe(
    '- Pay monthly\n\n[lines 3–3 of 4; I go on with fromLine 4]',
  );
  expect((await theoCalls('files.read', { path })).text).toContain('is not a text file');
});

test('a file posted again in another chat is open there, without the first chat’s name and marks', async () => {
  const { post, say, call, theoCalls, theosChat } = await withTools();
  const { fileId } = await post('salaries.png', { bytes: sample('picture.png') });
  await call('media.segments', { fileId, text: 'Private', start: '1', end: '2' });
  await post('chart.png', { bytes: sample('picture.png'), to: theosChat });
  expect((await theoCalls('media.view', { fileId })).structured).toMatchObject({
    media: { chatId: theosChat, name: 'chart.png' },
  });
  expect((await theoCalls('media.segments', { fileId })).structured).toMatchObject({ parts: [] });

  const jpg = await post('picture.jpg');
  say(theosChat, mediaBlock({ ...jpg, kind: 'image' }));
  expect((await theoCalls('media.view', { fileId: jpg.fileId })).isError).toBe(false);
});

test('a region is cut out of a picture here, and by the host where there is one', async () => {
  const { services, post, call } = await withTools();
  const view = ({ fileId }: { fileId: string }) =>
    call('media.view', { fileId: `media:${fileId}#xywh=percent:50,25,50,50` });
  const [png, jpg] = [await post('picture.png'), await post('picture.jpg')];
  expect((await view(png)).text).toContain('Image "picture.png" (the referenced region), 24×16 px\n[image/png]');
  const cut = await view(jpg);
  expect(cut.text).toContain('Image "picture.jpg" (the referenced region), 24×16 px');
  expect(cut.structured).toMatchObject({ referenced: { regionPx: { x: 24, y: 8, width: 24, height: 16 } } });
  const image = vi
    .fn(async () => picture)
    .mockResolvedValueOnce({ ...picture, data: Buffer.alloc(15_000_000), width: 1568 });
  services.host.media = { image };
  expect((await view(jpg)).text).toContain('(the referenced region)');
  expect(image).toHaveBeenLastCalledWith({
    fileId: jpg.fileId,
    mime: 'image/jpeg',
    maxPx: 705,
    region: { x: 0.5, y: 0.25, w: 0.5, h: 0.5 },
  });
});

test('viewing a file by its path never queues an earlier stored copy for deletion', async () => {
  const { services, call } = await withTools();
  const view = async (path: string, bytes: Buffer) => {
    mkdirSync(services.paths.workspace, { recursive: true });
    writeFileSync(join(services.paths.workspace, path), bytes);
    return (await call('media.view', { path })).text;
  };
  expect(await view('a.txt', Buffer.from('words'))).toBe('This file is not an image.');
  expect(await view('a.png', await widePng(0))).toContain('Image "a.png", 1568×2 px');
  services.host.media = { image: async () => picture };
  await services.files.put(await widePng(1), 'export.png');
  services.clock.advance(1);
  await view('b.png', await widePng(1));
  expect(new ReclaimQueue(services.db).size).toBe(0);
  expect(await view('c.png', await widePng(2))).toContain('48×32 px');
  expect(new ReclaimQueue(services.db).size).toBe(1);
});

test('a video is watched through the host, with its saved transcript', async () => {
  const { services, post, call } = await withTools();
  const { fileId } = await post('film.mp4');
  new FileRepo(services.db).setText(fileId, 'word '.repeat(6000));
  expect((await call('media.look', { fileId })).text).toContain('Watching videos needs the desktop app');
  const frames = [0, 62_500].map((atMs) => ({ ...picture, atMs, scene: atMs > 0 }));
  const keyframes = vi.fn(async () => ({ frames, durationMs: 70_000, width: 48, height: 32 }));
  services.host.media = { keyframes };

  const { text, structured } = await call('media.look', { fileId, frames: 12 });
  expect(keyframes).toHaveBeenCalledWith({ fileId, mime: 'video/mp4', frames: 12 });
  expect(text).toContain('Frame 1 of 2 at 0:00.0\n[image/jpeg]\nFrame 2 of 2 at 1:02.5 (scene change)\n[image/jpeg]');
  expect(structured).toMatchObject({
    transcript: expect.stringMatching(
      /word \n\[… 28499 characters are left: media.transcribe with offset 1500 goes on\]$/,
    ),
    soundsNote: expect.stringContaining('No sounds: Only WAV'),
  });
  const transcript = async (offset?: number) =>
    asText(asObject((await call('media.transcribe', { fileId, offset })).structured).transcript);
  const first = await transcript();
  const next = Number(/offset (\d+)\]$/.exec(first)?.[1]);
  expect(first.replace(/\n\[…[^\n]*\]$/, '') + (await transcript(next))).toBe('word '.repeat(6000).trim());
});

test('a model that cannot see gets no images, and a recording without a way to hear it no empty transcript', async () => {
  const { services, post, mara, marasChat } = await withTools();
  const model = aModel('compatible:blind');
  vi.spyOn(services.catalog, 'get').mockReturnValue({ ...model, caps: { ...model.caps, vision: false } });
  const call = toolsOf(services, mara, { conversationId: marasChat, modelId: model.id });
  for (const [tool, name] of [
    ['media.view', 'picture.png'],
    ['media.look', 'film.mp4'],
  ] as const) {
    expect((await call(tool, { fileId: (await post(name)).fileId })).text).toContain('cannot see images');
  }
  const { isError, text } = await call('media.transcribe', { fileId: (await post('sound.wav')).fileId });
  expect([isError, text]).toEqual([true, expect.stringMatching(/speech to text/i)]);
});

test('parts are marked, listed and removed, and a refused call changes nothing', async () => {
  const { services, post, call, marasChat } = await withTools();
  const { fileId } = await post('film.mp4');
  const segments = (args: object) => call('media.segments', { fileId, ...args });
  await segments({ text: 'The  door', start: '0:05', end: '10', region: { x: 24, y: 0, width: 24, height: 16 } });
  await segments({ text: 'Corner', region: { x: 0, y: 0, width: 0.25, height: 0.25 } });
  for (const [args, refusal] of [
    [{ remove: 3 }, 'There is no part 3.'],
    [{ remove: 1, text: 'x', start: '1' }, 'A span needs both start and end.'],
    [{ text: 'x', start: 'soon', end: '2' }, 'start: give a time code like "0:12" or seconds.'],
    [
      { text: 'x', region: { x: 40, y: 0, width: 20, height: 2 } },
      'The region must have a size and lie inside the picture.',
    ],
  ] as const) {
    expect((await segments(args)).text).toBe(refusal);
  }
  const marksFile = join(services.paths.data, 'memory', 'chats', marasChat, 'media', `${fileId.slice(0, 16)}.md`);
  const ffmpeg = `ffmpeg -ss 5.000 -to 10.000 -i "${services.files.path(fileId)}" -vf crop=24:16:24:0`;
  expect((await segments({ remove: 2 })).structured).toMatchObject({
    marksFile,
    parts: [{ n: 1, text: 'The door', ref: `media:${fileId}#t=5.000,10.000&xywh=percent:50,0,50,50`, ffmpeg }],
  });
  expect(readFileSync(marksFile, 'utf8')).toMatch(/right here\.\n\n- 0:05\.0–0:10\.0 \[0\.5,0,0\.5,0\.5\] The door\n$/);
});
