import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { compileBundle, writeBundleCache } from './compile-bundle.ts';

const changeByte = (file: string, at: number) => {
  const bytes = readFileSync(file);
  bytes.writeUInt8(bytes.readUInt8(at) ^ 1, at);
  writeFileSync(file, bytes);
};

test.for<[string, (bundle: string) => void, boolean]>([
  ['is used as the build wrote it', () => {}, true],
  ['is ignored when damaged', (bundle) => changeByte(`${bundle}.cache`, 200), false],
  ['is ignored when cut short', (bundle) => writeFileSync(`${bundle}.cache`, ''), false],
  ['is ignored after an edit of the same length', (bundle) => changeByte(bundle, 'return '.length), false],
  [
    'is ignored by another Node.js on the same V8',
    () => vi.stubGlobal('process', Object.create(process, { version: { value: 'v0.0.0' } })),
    false,
  ],
])('the compile cache %s', ([, spoil, used]) => {
  const bundle = join(tempFolder(), 'runtime.cjs');
  writeFileSync(bundle, 'return 2;');
  writeBundleCache(bundle);
  spoil(bundle);
  const run = compileBundle(bundle);
  vi.unstubAllGlobals();
  expect(run.cachedDataRejected).toBe(used ? false : undefined);
  expect(run()).toBe(readFileSync(bundle, 'utf8') === 'return 2;' ? 2 : 3);
});
