import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { projectDir } from '../scripts/folders.ts';

const pages = readdirSync(join(projectDir, 'docs'), { encoding: 'utf8', recursive: true }).filter((name) =>
  name.endsWith('.md'),
);

test.each(pages)('docs/%s names only files that exist', (page) => {
  const text = readFileSync(join(projectDir, 'docs', page), 'utf8');
  const paths =
    text.match(/(?<![\w./-])(?:app|common|desktop|fakes|machine|meet|resources|runtime|scripts|tests)\/[\w./-]*\w/g) ??
    [];
  expect(paths.filter((path) => !existsSync(join(projectDir, path)))).toEqual([]);
});
