import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { ManualClock } from '../../tests/support/manual-clock.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { recentWarnings } from './recent-warnings.ts';
import { RuntimeLog } from './runtime-log.ts';

function openLog(options: { dir?: string; maxBytes?: number; keep?: number } = {}) {
  const { dir = join(tempFolder(), 'logs') } = options;
  const log = new RuntimeLog({ ...options, dir, clock: new ManualClock() });
  onTestFinished(() => log.close());
  const entries = (file = 'runtime.log') =>
    readFileSync(join(dir, file), 'utf8')
      .trimEnd()
      .split('\n')
      .map((line) => JSON.parse(line));
  return { log, dir, entries };
}

test('the file masks sensitive fields, and the list for showing redacts texts too', () => {
  const { log, dir, entries } = openLog();
  const loop: { self?: unknown } = {};
  loop.self = loop;
  log.debug('not written');
  log.warn('mail to ada@example.org\nfailed', {
    apiKey: 'abc',
    password: true,
    path: '/home/ada/x',
    error: Object.assign(new Error('no'), { code: 'EIO', token: 'abc' }),
    loop,
    tries: 2,
  });

  expect(entries()).toEqual([
    {
      t: '2026-03-02T09:00:00.000Z',
      level: 'warn',
      msg: 'mail to ada@example.org\nfailed',
      data: {
        apiKey: '[redacted]',
        password: true,
        path: '/home/ada/x',
        error: { name: 'Error', message: 'no', code: 'EIO' },
        loop: { self: { self: { self: { self: '[…]' } } } },
        tries: 2,
      },
    },
  ]);
  expect(statSync(join(dir, 'runtime.log')).mode & 0o777).toBe(0o600);
  const { message, fields } = recentWarnings.list().at(-1)!;
  expect([message, fields]).toEqual(['mail to [email] failed', { path: '/home/[user]/x', tries: 2 }]);
});

test('a full file moves up among the old ones, also after a restart', () => {
  const { log, dir, entries } = openLog({ maxBytes: 130, keep: 2 });
  for (const message of '1234567') {
    log.info(message);
    if (message === '3') log.close();
  }
  const files = readdirSync(dir).map((file) => [
    file,
    entries(file)
      .map(({ msg }) => msg)
      .join(''),
  ]);
  expect(Object.fromEntries(files)).toEqual({ 'runtime.log': '7', 'runtime.1.log': '56', 'runtime.2.log': '34' });
});

test('a log that cannot be written fails nobody, and the last twenty problems are still shown', () => {
  const dir = join(tempFolder(), 'logs');
  writeFileSync(dir, 'in the way');
  const { log } = openLog({ dir });
  for (let nth = 1; nth <= 21; nth++) log.error(`problem ${nth}`);
  expect([recentWarnings.list().length, recentWarnings.list()[0]?.message]).toEqual([20, 'problem 2']);
});

test('texts are masked before they are cut, so that no piece of a value stays', () => {
  const dir = tempFolder();
  const log = new RuntimeLog({ dir });
  log.mask = (text) => text.replaceAll('open sesame', 'secret://a');
  log.info('failed', { said: [`${'x'.repeat(1994)}open sesame`], error: new Error('open sesame') });
  log.close();
  expect(readFileSync(join(dir, 'runtime.log'), 'utf8')).not.toContain('open');
});
