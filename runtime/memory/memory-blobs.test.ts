import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { testServices } from '../../tests/support/test-services.ts';
import { forgetMemoryNote, memoryBlobs, walkMemoryFolder } from './memory-blobs.ts';

test('the walk passes hidden entries by, and forgetting a folder spares its namesakes', async () => {
  const { db, kv, paths } = await testServices();
  const folder = join(paths.data, 'memory');
  for (const path of ['.git/config', 'notes/.draft', 'notes/deep/a.md', 'notes.md', 'notes2/b.md']) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), '');
  }
  for (const path of walkMemoryFolder(folder)) kv.set(memoryBlobs.namespace, path, '', 0);
  const known = () => kv.list(memoryBlobs.namespace).map(({ key }) => key);
  expect(known()).toEqual(['notes.md', 'notes/deep/a.md', 'notes2/b.md']);

  forgetMemoryNote(db, 'notes');

  expect(known()).toEqual(['notes.md', 'notes2/b.md']);
});
