import { lstatSync, symlinkSync } from 'node:fs';
import { hostname } from 'node:os';
import { expect, onTestFinished, test } from 'vitest';
import { deferred } from '../../../common/deferred.ts';
import { isHeld, marks } from '../../../machine/companies/is-held.ts';
import { holdFile } from '../../../machine/files/hold-file.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { type OtherStart, SingleInstance } from './single-instance.ts';

test('a second start tells the first one and ends, or follows it; a crashed one holds nobody up', async () => {
  const dataDir = tempFolder();
  symlinkSync(`${hostname()}-${process.pid}`, marks(dataDir).holder);
  symlinkSync('/nowhere', marks(dataDir).socket);
  const first = (await SingleInstance.take(dataDir, { background: false }))!;
  const heard: OtherStart[] = [];
  expect(await SingleInstance.take(dataDir, { background: true })).toBeUndefined();
  first.onOtherStart((other) => {
    heard.push(other);
    return 'here';
  });
  await SingleInstance.take(dataDir, { background: false });
  expect(heard).toEqual([{ background: true }, { background: false }]);

  const asked = deferred<void>();
  first.onOtherStart(() => {
    asked.resolve();
    return 'ending';
  });
  const taking = SingleInstance.take(dataDir, { background: false });
  await asked.promise;
  first.release();
  expect(lstatSync(marks(dataDir).holder, { throwIfNoEntry: false })).toBeUndefined();
  const next = await taking;
  onTestFinished(() => next?.release());
  expect(next).toBeDefined();
});

test.each([
  ['nobody', () => {}, false],
  ['an app of this PC', (dir: string) => symlinkSync(`${hostname()}-${process.pid}`, marks(dir).holder), true],
  ['one that has died', (dir: string) => symlinkSync(`${hostname()}-999999999`, marks(dir).holder), false],
  ['an app of another PC', (dir: string) => symlinkSync('elsewhere-1', marks(dir).holder), true],
  [
    'a runtime without a window',
    (dir: string) => {
      const lock = holdFile(`${dir}/runtime.lock`);
      onTestFinished(() => lock?.close());
    },
    true,
  ],
])('a folder of %s', (_, hold, held) => {
  const dataDir = tempFolder();
  hold(dataDir);
  expect(isHeld(dataDir)).toBe(held);
});
