import { once } from 'node:events';
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { readJsonLines } from './json-lines.ts';

test.each([
  ['{"a":"ü😀"}\r\n\nnull\n1\n2', [{ a: 'ü😀' }, null, 1]],
  ['1\nnot json\n2\nnor this\n', [1, 'invalid_json']],
  [`1\n"${'x'.repeat(40)}`, [1, 'line_too_long']],
])('%j reads the same in one chunk and byte by byte', async (text, expected) => {
  const bytes = Buffer.from(text);
  for (const chunks of [[bytes], Array.from(bytes, (byte) => Buffer.of(byte))]) {
    const stream = new PassThrough();
    const heard: unknown[] = [];
    const hear = (value: unknown) => void heard.push(value);
    readJsonLines(stream, hear, hear, 20);
    for (const chunk of chunks) stream.write(chunk);
    await once(stream.end(), 'end');
    expect(heard).toEqual(expected);
  }
});
