import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { bytesFrom } from '../../../media/store/file-pieces.ts';
import type { Services } from '../../../services.ts';
import { NobodyHasIt } from '../mirror/mirrored-tree.ts';
import { bringIn } from './bring-in.ts';

test.each([
  { mishap: 'the other PC has another content by now', sha: sha256Hex('before'), isGone: true },
  { mishap: 'the file has grown there since', sha: sha256Hex('H'), size: 1, isGone: true },
  { mishap: 'the disk here refuses the file', sha: sha256Hex('Hi'), isGone: false },
])('nobody has a version any more when $mishap: $isGone', async ({ sha, size = 2, isGone }) => {
  const folder = join(tempFolder(), 'no-folder');
  writeFileSync(folder, '');
  const devices = { isOnline: () => true, call: async () => bytesFrom(Buffer.from('Hi'), 0) };
  const services = { pcs: { own: () => [{ id: 'home' }] }, devices } as unknown as Services;
  const source = { request: { op: 'get', rel: 'a.md' }, folder, ending: '.part' };
  const error = await bringIn(services, { sha, size }, source).catch((thrown: unknown) => thrown);
  expect([error instanceof Error, error instanceof NobodyHasIt]).toEqual([true, isGone]);
});
