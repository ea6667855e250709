import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { compileBundle, writeBundleCache } from './compile-bundle.ts';

const code = '() => 2';
const changeByte = (file: string, at: number) => {
  const bytes = readFileSync(file);
  bytes.writeUInt8(bytes.readUInt8(at) ^ 1, at);
  writeFileSync(file, bytes);
};
const onNode = (fields: object) => () =>
  vi.stubGlobal('process', Object.create(process, Object.getOwnPropertyDescriptors(fields)));

test.for<[string, (bundle: string) => void, boolean]>([
  ['is used as the build wrote it', () => {}, true],
  ['is ignored when damaged', (bundle) => changeByte(`${bundle}.cache`, 200), false],
  ['is ignored when cut short', (bundle) => writeFileSync(`${bundle}.cache`, ''), false],
  ['is ignored after an edit of the same length', (bundle) => changeByte(bundle, code.length - 1), false],
  ['is ignored by another Node.js on the same V8', onNode({ version: 'v0.0.0' }), false],
  ['is not the one for another heap', onNode({ execArgv: ['--max-old-space-size=512'] }), false],
])('the compile cache %s', ([, spoil, used]) => {
  const bundle = join(tempFolder(), 'runtime.cjs');
  writeFileSync(bundle, code);
  writeBundleCache(bundle, compileBundle(bundle));
  spoil(bundle);
  const script = compileBundle(bundle);
  vi.unstubAllGlobals();
  expect(script.cachedDataRejected).toBe(used ? false : undefined);
  expect(script.runInThisContext()()).toBe(readFileSync(bundle, 'utf8') === code ? 2 : 3);
});
