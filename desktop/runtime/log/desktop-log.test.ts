import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { DesktopLog } from './desktop-log.ts';
import { logUnhandledErrors } from './unhandled-errors.ts';

test('a line is one line, and a runtime that prints without end fills two files at most', () => {
  const dir = tempFolder();
  const log = new DesktopLog({ dir, echo: false, clock: new ManualClock() });
  log.line(`one\n\ttwo${'x'.repeat(5_000)}`);
  expect(readFileSync(join(dir, 'main.log'), 'utf8')).toBe(
    `2026-03-02T09:00:00.000Z [main] one two${'x'.repeat(993)}\n`,
  );
  for (let mebibytes = 0; mebibytes < 6; mebibytes++) log.append('y'.repeat(2 ** 20));
  log.close();
  log.line('at the very end');
  const sizes = ['main.log', 'main.1.log'].map((file) => readFileSync(join(dir, file)).length);
  expect(Math.max(...sizes)).toBeLessThanOrEqual(2 ** 21);
  expect(readFileSync(join(dir, 'main.log'), 'utf8')).toMatch(/at the very end\n$/);
});

test('an error that nothing caught is written once a minute, without what may be a secret', () => {
  const clock = new ManualClock();
  const source = new EventEmitter();
  const lines: string[] = [];
  logUnhandledErrors(source, (line) => lines.push(line), clock);
  const error = new TypeError(`Refused\nfor ${'k3y'.repeat(9)}`);
  error.stack = 'TypeError\n    at Object.open (/home/ada/app/link.js:12:5)';
  for (let times = 0; times < 100; times++) source.emit('uncaughtException', error, 'uncaughtException');
  clock.advance(60_000);
  source.emit('uncaughtException', error, 'uncaughtException');
  source.emit('uncaughtException', 'gone', 'unhandledRejection');
  source.emit('unhandledRejection', undefined);
  expect(lines).toEqual([
    'unhandled exception: TypeError: Refused for … (link.js:12:5)',
    'unhandled exception: TypeError: Refused for … (link.js:12:5) – 99 more since the last line',
    'unhandled rejection: string: gone',
    'unhandled rejection: undefined',
  ]);
});
