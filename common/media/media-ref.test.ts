import { expect, test } from 'vitest';
import { describeMediaRef, fileIdOf, parseMediaRef, printMediaRef } from './media-ref.ts';
import { mediaTimeText, parseMediaTime, parseTimeRange } from './media-time.ts';

const id = 'ab'.repeat(32);

test.each([
  ['t=5.5,7.25', { startMs: 5500, endMs: 7250 }],
  ['t=1,2&&t=3,4', { startMs: 3000, endMs: 4000 }],
  ['xywh=percent:50,50,50,50.01', { region: { x: 0.5, y: 0.5, width: 0.5, height: 0.5001 } }],
  ['t=5,5', undefined],
  ['t=0,172801', undefined],
  ['xywh=percent:60,50,50,50', undefined],
  ['t=1,2&foo=3', undefined],
])('the fragment %s', (fragment, part) => {
  expect(parseMediaRef(`media:${id}#${fragment}`)).toEqual(part && { fileId: id, ...part });
});

test('a printed reference is read back, also in capitals', () => {
  const text = printMediaRef(id, { startMs: 0, endMs: 1500, region: { x: 0.1, y: 0.2, width: 0.3333, height: 0.5 } });
  expect(text).toBe(`media:${id}#t=0.000,1.500&xywh=percent:10,20,33.3,50`);
  expect(describeMediaRef(text, { width: 200, height: 100 })).toMatchObject({
    span: '0:00.0–0:01.5',
    regionPx: { x: 20, y: 20, width: 67, height: 50 },
  });
  expect([text.toUpperCase(), `/blobs/ab/${id} `, `${id}.png`].map(fileIdOf)).toEqual([id, id, undefined]);
});

test('times are read and written', () => {
  expect(['1:75', '90', '1.5S', '1:02:03.5', '1:60:00', '49:00:00'].map(parseMediaTime)).toEqual([
    undefined,
    90_000,
    1500,
    3_723_500,
    undefined,
    undefined,
  ]);
  expect(['0:10 bis 0:20', '10...20', '20 - 10'].map((text) => parseTimeRange(text)?.endMs)).toEqual([
    20_000,
    20_000,
    undefined,
  ]);
  expect([62_500, 59_960, 3_723_500].map(mediaTimeText)).toEqual(['1:02.5', '1:00.0', '1:02:03.5']);
});
