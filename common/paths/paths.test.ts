import { expect, test } from 'vitest';
import { parsePath } from './pc-path.ts';
import { firstPathStart, scanPath } from './scan-path.ts';

test.each([
  ['See C:\\Program Files\\Tools\\notes.txt.', 'C:\\Program Files\\Tools\\notes.txt'],
  ['In C:\\a\\plan.docx, then D:\\b', 'C:\\a\\plan.docx'],
  ['Done (/tmp/report(1).txt)', '/tmp/report(1).txt'],
  ['Done (/tmp/copy(1))', '/tmp/copy(1)'],
  ['At /home/ann/my notes/a', '/home/ann/my'],
  ['On \\\\192.168.1.5\\share\\a', '\\\\192.168.1.5\\share\\a'],
  ['On \\\\nas.local\\share', '\\\\nas.local\\share'],
  ['On \\\\8.8.8.8\\share or \\\\example.com\\share', undefined],
  ['All of /var/log/*.log or /tmp/a?', undefined],
  ['Only /etc/ here', undefined],
  ['Drive D:\\ is full', 'D:\\'],
  ['See https://example.com/home/ann', undefined],
])('the path in %j is %j', (text, path) => {
  const start = firstPathStart(text);
  expect(start < 0 ? undefined : scanPath(text.slice(start))?.path).toBe(path);
});

test.each([
  ['file:///C:/a%20b.txt', 'C:/a b.txt'],
  ['file://nas/share/a', '\\\\nas\\share\\a'],
  ['file://example.com/share/a', undefined],
  ['file:////example.com/share', undefined],
  ['file://nas/', undefined],
  ['file:///tmp/%zz', undefined],
  ['/etc', undefined],
  ['/etc/hosts', '/etc/hosts'],
])('%j in backquotes names %j', (text, path) => {
  expect(parsePath(text, true)).toBe(path);
});
