/**
 * Fails where a page of `docs/` or a comment sends its reader to a file that isn't there, or a page to a name that no
 * code has: what is moved or renamed leaves its signposts behind.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { projectDir } from './folders.ts';

const listed = execFileSync('git', ['ls-files', '-co', '--exclude-standard'], { cwd: projectDir, encoding: 'utf8' });
const files = listed.split('\n').filter((file) => file && existsSync(join(projectDir, file)));
const read = (file: string) => readFileSync(join(projectDir, file), 'utf8');

/** Files and folders by each piece of their path, since a signpost begins where its reader stands. */
const places = new Set(
  files.flatMap((file) => {
    const parts = file.split('/');
    return parts.flatMap((_, start) =>
      parts.slice(start).map((_part, more) => parts.slice(start, start + more + 1).join('/')),
    );
  }),
);
const words = new Set<string>();
const lost = new Set<string>();

for (const file of files.filter((name) => /\.(?:tsx?|mjs|grit|css|json|sh)$/.test(name))) {
  const text = read(file);
  for (const [word] of text.matchAll(/[\w$]+/g)) words.add(word);
  for (const [line] of text.matchAll(/^\s*(?:\/?\*|\/\/).*$/gm))
    for (const [, path = ''] of line.matchAll(/`(\w[\w./-]*\.(?:tsx?|grit))`/g))
      if (!places.has(path)) lost.add(`${file}: ${path}`);
}
for (const page of files.filter((name) => /^(?:docs\/.*|README)\.md$/.test(name))) {
  const text = read(page);
  for (const [path] of text.matchAll(
    /(?<![\w./-])(?:app|common|desktop|fakes|machine|meet|resources|runtime|scripts|tests)\/[\w./-]*\w/g,
  ))
    if (!existsSync(join(projectDir, path))) lost.add(`${page}: ${path}`);
  for (const [, path = ''] of text.matchAll(/`(\w[\w./-]*\.(?:tsx?|grit))`/g))
    if (!places.has(path)) lost.add(`${page}: ${path}`);
  for (const [, name = ''] of text.matchAll(/`([a-z][\w.]*[a-z\d])(?:\([^`]*\))?`/gi))
    if (!places.has(name) && !name.split('.').every((word) => words.has(word))) lost.add(`${page}: ${name}`);
}

if (lost.size > 0) {
  console.error(`These signposts lead nowhere:\n${[...lost].join('\n')}`);
  process.exitCode = 1;
}
