import { expect, test } from 'vitest';
import { takeBubbleFileLock } from './bubble-file-lock.ts';
import { takeBubbleLock } from './bubble-lock.ts';
import { bubbleLockAddress } from './bubble-lock-address.ts';

const build = { platform: 'linux', home: '/home/ann', product: 'Tamsel', packaged: true } as const;

test('of two companies one shows the bubble, hears where the person is, and the other takes over', async () => {
  const address = `${bubbleLockAddress(build)}-${process.pid}`;
  const shows: string[] = [];
  const heard: [string, boolean][] = [];
  const company = (name: string) =>
    takeBubbleLock({
      address,
      onOwn: () => shows.push(name),
      onOtherInFront: (inFront) => heard.push([name, inFront]),
      log() {},
    });
  const first = company('first');
  await expect.poll(() => shows).toEqual(['first']);
  const second = company('second');
  second.setInFront?.(true);
  await expect.poll(() => heard).toEqual([['first', true]]);
  expect([first.owned, second.owned]).toEqual([true, false]);
  const third = company('third');
  third.setInFront?.(true);
  // It ends while the person is there.
  third.dispose();
  second.setInFront?.(false);
  await expect.poll(() => heard.at(-1)).toEqual(['first', false]);
  first.dispose();
  await expect.poll(() => shows).toEqual(['first', 'second']);
  second.dispose();
});

test('a company that cannot show it lets another one', async () => {
  const address = `${bubbleLockAddress(build)}-${process.pid}-b`;
  const broken = takeBubbleLock({ address, onOwn: () => Promise.reject(new Error('no window')), log() {} });
  let shows = false;
  const other = takeBubbleLock({ address, onOwn: () => void (shows = true), log() {} });
  await expect.poll(() => shows).toBe(true);
  broken.dispose();
  other.dispose();
});

test('on a disk without locks the first company alone shows it', () => {
  const lines: string[] = [];
  let unsupported = 0;
  const options = {
    address: '/nowhere/at/all',
    onOwn() {},
    onUnsupported: () => unsupported++,
    log: (line: string) => lines.push(line),
  };
  takeBubbleFileLock({ ...options, address: `/tmp/tamsel-lock-${process.pid}/lock` }, () => {
    throw Object.assign(new Error('no'), { code: 'ENOTSUP' });
  });
  expect([unsupported, lines.length]).toEqual([1, 1]);
});

test('people, builds and systems have addresses of their own', () => {
  const other = { ...build, packaged: false };
  expect(bubbleLockAddress(build)).not.toBe(bubbleLockAddress(other));
  const windows = { ...build, platform: 'win32' as const };
  expect(bubbleLockAddress({ ...windows, home: 'C:\\Users\\Ann' })).toBe(
    bubbleLockAddress({ ...windows, home: 'c:\\users\\ann' }),
  );
  expect(bubbleLockAddress({ ...build, platform: 'freebsd' })).toBeUndefined();
});
