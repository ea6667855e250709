import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeFiles } from '../../../../tests/support/folder-files.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { repairNotesOf } from '../../../turns/repair-notes.ts';
import { ownPcs } from '../harness/own-pcs.test-support.ts';
import { HomeHolder } from './home-holder.ts';
import { isProjectPath } from './home-path.ts';

/** Ben works on the first PC. The test's two PCs share one disk, so his project has another path on the second. */
async function bensProject(files: Record<string, string> = {}) {
  const pcs = await ownPcs();
  const [here, there] = [join(tempFolder(), 'site'), join(tempFolder(), 'site')];
  writeFiles(here, files);
  mkdirSync(here, { recursive: true });
  const ben = pcs.home.services.org.create({ name: 'Ben', home: here, createdBy: 'human' });
  return { ...pcs, here, there, ben };
}

test.each([
  ['src/a.ts', true],
  ['.env', true],
  ['.git/hooks/post-commit', false],
  ['.GIT/hooks/post-commit', false],
  ['.g\u200cit/config', false],
  ['git~1/config', false],
  ['a/node_modules/b.js', false],
  ['../x', false],
  ['a//b', false],
  ['aux.txt', false],
  ['a:b', false],
  ['a.', false],
  ['x.tamsel-part', false],
])('of a project, %s travels: %s', (path, travels) => {
  expect(isProjectPath(path)).toBe(travels);
});
