import { expect, test } from 'vitest';
import { buildReport } from './build-report.ts';
import { cleanMime, reportFileName } from './clean-file.ts';
import { imageBudget, reportNumber } from './feedback-report.ts';

const report = { id: 'r-1', createdAt: 5, text: 'hush!', appVersion: '1.0.0', os: 'linux' };

test('a report is compact, in order, and redacted before it is cut', () => {
  const redact = (text: string) => text.replaceAll('hush', '•');
  const file = { name: 'C:\\hush\\hush.TXT', mime: ' Text/Plain ', base64: 'aGk=' };
  const built = buildReport(
    {
      files: Array(5).fill(file),
      images: [],
      view: `${'x'.repeat(118)}hush`,
      task: 'tasks/hush.md',
      fromAgent: true,
      ...report,
    },
    redact,
  );
  expect(built).toBe(
    `{"v":1,"id":"r-1","createdAt":5,"text":"•!","appVersion":"1.0.0","os":"linux","view":"${'x'.repeat(118)}•",` +
      `"fromAgent":true,"task":"tasks/hush.md","files":[${Array(4).fill('{"name":"•.TXT","mime":"text/plain","base64":"aGk="}')}]}`,
  );
});

test('what is sealed stays within 950,000 bytes, counted as bytes', () => {
  const build = (text: string) => buildReport({ ...report, text }, (same) => same);
  const room = 949_936 - Buffer.byteLength(build(''));
  expect(Buffer.byteLength(build(`😀${'x'.repeat(room - 4)}`))).toBe(949_936);
  expect(() => build(`😀${'x'.repeat(room - 3)}`)).toThrow('This report is too large to send.');
});

test('names, types, budgets and numbers', () => {
  expect(['a/b\\c\u0007.txt ', '..', 'x/', '\\.'].map(reportFileName)).toEqual(['c.txt', 'file', 'file', 'file']);
  expect(['image/svg+xml', 'text', 'text/html; charset=x', `a/${'b'.repeat(99)}`].map(cleanMime)).toEqual([
    'image/svg+xml',
    ...Array(3).fill('application/octet-stream'),
  ]);
  expect([imageBudget(3), imageBudget(0), imageBudget(9), imageBudget(2, 500_000)]).toEqual([
    200_000, 600_000, 100_000, 100_000,
  ]);
  expect(reportNumber('fc-m1x_9-abc')).toBe('FCM1X9AB');
});
