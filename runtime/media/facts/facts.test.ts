import { expect, test } from 'vitest';
import { sniffBytes } from '../../../machine/files/sniff-mime.ts';
import { damaged, sample } from '../samples.test-support.ts';
import { decideMime } from './file-types.ts';
import { probeFacts } from './probe-facts.ts';

const probe = (bytes: Buffer, mime: string) =>
  probeFacts(
    { size: bytes.length, read: async (at, length) => bytes.subarray(Math.max(0, at)).subarray(0, length) },
    mime,
    async () => 1,
  );

const size = { width: 48, height: 32 };
const lasts = (ms: number, more?: object) => ({ durationMs: expect.closeTo(ms, -1.7), ...more });

test.each<[string, string, object]>([
  ['picture.png', 'image/png', size],
  ['picture.jpg', 'image/jpeg', size],
  ['picture.gif', 'image/gif', size],
  ['picture.webp', 'image/webp', size],
  ['lossless.webp', 'image/webp', size],
  ['sound.wav', 'audio/wav', lasts(1000)],
  ['sound.mp3', 'audio/mpeg', lasts(1080)],
  ['plain.mp3', 'audio/mpeg', lasts(1080)],
  ['sound.ogg', 'audio/ogg', lasts(1000)],
  ['sound.opus', 'audio/ogg', lasts(1000)],
  ['sound.flac', 'audio/flac', lasts(1000)],
  ['sound.m4a', 'audio/mp4', lasts(1000)],
  ['sound.mp4', 'video/mp4', lasts(1000, { kind: 'audio' })],
  ['sound.webm', 'video/webm', lasts(1008, { kind: 'audio' })],
  ['live.webm', 'video/webm', lasts(1000, { kind: 'audio' })],
  ['film.mp4', 'video/mp4', lasts(1000, size)],
  ['film.mov', 'video/quicktime', lasts(1000, size)],
  ['film.webm', 'video/webm', lasts(1000, size)],
])(
  '%s is %s with the facts that ffprobe finds, and damage to it gives no error and no nonsense',
  async (name, mime, facts) => {
    const bytes = sample(name);
    expect(decideMime(bytes, 'file.txt', 'application/x-lie')).toBe(mime);
    expect(await probe(bytes, mime)).toEqual(facts);
    for (const broken of damaged(bytes, 150)) {
      decideMime(broken, name);
      const { durationMs = 1 } = await probe(broken, mime);
      expect(Number.isInteger(durationMs) && durationMs > 0).toBe(true);
    }
  },
);

test.each<[string, Buffer, string | undefined, string]>([
  ['report.DOCX', sample('letter.docx'), undefined, 'wordprocessingml.document'],
  ['report.zip', sample('letter.docx'), undefined, 'application/zip'],
  ['cars.csv', Buffer.from('BMW,3'), 'image/png', 'text/csv'],
  ['cut-at-the-edge.constructor', Buffer.from('€'.repeat(30_000)).subarray(0, sniffBytes), undefined, 'text/plain'],
  ['unicode.txt', Buffer.from('\ufeffHello', 'utf16le'), undefined, 'text/plain'],
  ['Kunden.csv', Buffer.from('Müller;Zürich', 'latin1'), 'application/vnd.ms-excel', 'text/csv'],
  ['page.html', Buffer.from('Müller', 'latin1'), undefined, 'application/octet-stream'],
  ['page.html', Buffer.of(1, 0), 'text/html', 'application/octet-stream'],
  ['font', Buffer.of(1, 0), 'Font/TTF', 'font/ttf'],
])('the type of %s', (name, head, hint, mime) => {
  expect(decideMime(head, name, hint)).toContain(mime);
});
