import { renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeFiles } from '../runtime/tools/tools.test-support.ts';
import { buildMark, isBuilt, markOfBuild, sourcesNow } from '../scripts/sources.ts';
import { tempFolder } from './support/temp-folder.ts';

test.each<[what: string, change: (project: string, dist: string) => void, isWhole: boolean]>([
  ['nothing changed', () => {}, true],
  ['a test was written', (project) => writeFileSync(join(project, 'app', 'a.test.ts'), ''), true],
  ['a source changed', (project) => writeFileSync(join(project, 'app', 'a.ts'), 'let a = 2;'), false],
  ['a source came', (project) => writeFileSync(join(project, 'app', 'b.ts'), ''), false],
  ['a source was renamed', (project) => renameSync(join(project, 'app', 'a.ts'), join(project, 'app', 'c.ts')), false],
  ['packages were installed', (project) => writeFiles(project, { 'node_modules/.package-lock.json': '{}' }), false],
  ['a built file is gone', (_, dist) => rmSync(join(dist, 'ui', 'my page.html')), false],
  ['a built file was cut off', (_, dist) => writeFileSync(join(dist, 'start.js'), ''), false],
  ['a program left something in the build', (_, dist) => writeFileSync(join(dist, 'notes.txt'), ''), true],
  ['the build is gone', (_, dist) => rmSync(dist, { recursive: true }), false],
])('when %s', (_, change, isWhole) => {
  const project = tempFolder();
  const dist = join(project, 'dist');
  writeFiles(project, { 'app/a.ts': 'let a = 1;\n', 'package.json': '{}' });
  writeFiles(dist, { 'start.js': 'run();', 'ui/my page.html': 'Hi' });
  writeFileSync(join(dist, buildMark), markOfBuild(dist, sourcesNow(project)));
  change(project, dist);
  expect(isBuilt(dist, project)).toBe(isWhole);
});
