import { expect, test } from 'vitest';
import { readOpenedReport } from './read-opened-report.ts';

const read = (report: object) => readOpenedReport('id', { v: 1, text: 'x', ...report }, 9);
const file = (bytes: number) => ({ name: 'a', base64: Buffer.alloc(bytes).toString('base64') });
const jpeg = Buffer.from('\xff\xd8\xff\xe0', 'latin1').toString('base64');
const endlessPng = Buffer.from(`\x89PNG\r\n\x1a\n${'\x00\x01'.repeat(9)}`, 'latin1').toString('base64');

test.each<[object, object]>([
  [
    { createdAt: '5', os: 7, appVersion: ' ' },
    { createdAt: 9, os: '', appVersion: '' },
  ],
  [{ createdAt: 1e300 }, { createdAt: 9 }],
  [{ text: `${'x'.repeat(20_001)}` }, { text: 'x'.repeat(20_000) }],
  [{ client: 'PC\twindow\n\n· de' }, { client: 'PC window · de' }],
  [{ kind: 'complaint', fromAgent: 1, dictated: 'yes', view: ' ' }, {}],
  [{ company: 'second-2' }, { company: 'second-2' }],
  [{ company: 'Ada Ltd' }, {}],
  [{ task: 'tasks/Try_it-2.md' }, { task: 'tasks/Try_it-2.md' }],
  [{ task: 'tasks/../x.md' }, {}],
  [{ images: [{ mime: 'image/png', base64: jpeg }, null] }, {}],
  [{ images: [{ mime: 'image/png', base64: endlessPng }] }, {}],
  [{ screenshot: { mime: 'image/jpeg', base64: jpeg } }, { images: [{ mime: 'image/jpeg', size: 4 }] }],
  [
    { files: [file(0), file(300_000), file(200_000), file(1)] },
    { files: [{ name: 'a', mime: 'application/octet-stream', size: 300_000 }] },
  ],
])('a stranger’s %j', (sent, kept) => {
  const usual = { id: 'id', receivedAt: 9, text: 'x', createdAt: 9, appVersion: '', os: '' };
  expect(read(sent)?.record).toEqual({ ...usual, ...kept });
});

test.each([{ v: 2 }, { text: ' \n' }, { text: ['x'] }])('with %j there is no report', (fault) => {
  expect(read(fault)).toBeUndefined();
});
