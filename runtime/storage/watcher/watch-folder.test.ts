import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { watchFolder } from './watch-folder.ts';

test('a large tree is followed to its last folder, but for what nobody wants', async () => {
  const root = tempFolder();
  for (let at = 0; at < 600; at++) mkdirSync(join(root, `a/${at}/b`), { recursive: true });
  writeFiles(root, { 'node_modules/c/c.js': 'c' });
  const heard = new Set<string>();
  const watch = watchFolder(root, true, {
    notice: (path = '') => heard.add(path.replaceAll('\\', '/')),
    error: (error) => heard.add(String(error)),
    skips: (path) => path === 'node_modules',
  });
  onTestFinished(() => watch.close());
  writeFileSync(join(root, 'node_modules/c/new.js'), 'new');
  writeFileSync(join(root, 'a/599/b/new.md'), 'new');
  await expect.poll(() => heard.has('a/599/b/new.md')).toBe(true);
  expect([...heard].filter((path) => path.includes('node_modules/') || path.startsWith('Error'))).toEqual([]);
});
