/**
 * Fails on what is made and that the product never uses: a value which a file exports, such as a job that nobody begins, and
 * a setting that nobody reads. Tests don't count. It goes by names, so another thing of the same name hides one.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { KeyDefinition } from '../runtime/storage/settings/registry/definitions.ts';
import { settingsRegistry } from '../runtime/storage/settings/registry/registry.ts';
import { projectDir } from './folders.ts';

const folders = ['app', 'common', 'desktop', 'machine', 'meet', 'runtime'];
const listed = execFileSync('git', ['ls-files', ...folders], { cwd: projectDir, encoding: 'utf8' }).split('\n');
const files = listed.filter((file) => /(?<!\.test|\.test-support|\.d)\.tsx?$/.test(file) && !file.includes('/fake/'));
const comments = /^\s*(?:\/\/|\/?\*).*$/gm;
const texts = new Map(
  files.map((file) => [file, readFileSync(join(projectDir, file), 'utf8').replace(comments, '')] as const),
);

const timesNamed = new Map<string, number>();
for (const text of texts.values())
  for (const [word] of text.matchAll(/[\w$]+/g)) timesNamed.set(word, (timesNamed.get(word) ?? 0) + 1);

const problems = [...texts].flatMap(([file, text]) =>
  [...text.matchAll(/^export (?:async )?(?:function\*?|const|class) (\w+)/gm)].flatMap(([, name = '']) =>
    timesNamed.get(name) === 1 ? `${file}: nothing in the product uses ${name}. Use it, or take it out.` : [],
  ),
);

/** Where settings are defined and changed. */
const isAboutSettings = /^(?:common|runtime\/storage|app\/ui)\/settings\//;
const readers = [...texts].filter(([file]) => !isAboutSettings.test(file)).map(([, text]) => text);
for (const { key, keys } of settingsRegistry) problems.push(...unread(key, keys));

if (problems.length > 0) {
  console.error(problems.join('\n'));
  process.exitCode = 1;
}

function unread(place: string, keys: readonly KeyDefinition[]): string[] {
  return keys.flatMap(({ key, keys: inner }) => {
    const path = `${place}.${key}`;
    if (inner) return unread(path, inner);
    return readers.some((text) => isReadIn(text, path))
      ? []
      : `Nothing reads the setting ${path}. Use it, or take it out.`;
  });
}

/** Many things are called "mode" or "count": there, what the setting belongs to is named, too. */
function isReadIn(text: string, path: string): boolean {
  const [key = '', parent = ''] = path.split('.').reverse();
  const isOwnName = /[A-Z]/.test(key);
  return new RegExp(`\\b${key}\\b`).test(text) && (isOwnName || text.toLowerCase().includes(parent.toLowerCase()));
}
