/**
 * Fails where a page of `docs/` or a comment sends its reader to a file that isn't there, or a page to one of several that are
 * called alike, or to a name that isn't where it says, or a text of the app people to settings that it doesn't have, or a skill
 * agents to a tool or method that is no more: what is moved or renamed leaves its signposts behind.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { projectDir } from './folders.ts';
import { projectFiles } from './project-files.ts';

const files = projectFiles();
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
  for (const line of text.split('\n')) for (const path of unclear(line)) lost.add(`${page}: ${path}`);
  for (const [, name = ''] of text.matchAll(/`([a-z][\w.]*[a-z\d])(?:\([^`]*\))?`/gi))
    if (!places.has(name) && !name.split('.').every((word) => words.has(word))) lost.add(`${page}: ${name}`);
}

/** Of several files of one name, a line means the one in the folder that it named before. */
function unclear(line: string): string[] {
  let folder = '';
  return [...line.matchAll(/(?:`(\w+)` in )?`(\w[\w./-]*(?:\/|\.(?:tsx?|grit)))`(?: \(`(\w+)`\))?/g)].flatMap(
    ([said, before, path = '', behind]) => {
      const named = files.filter((file) => file === path || file.endsWith(`/${path}`));
      const near = named.filter((file) => file === path || (folder && file.startsWith(folder)));
      const [file, ...others] = near.length > 0 ? near : named;
      folder = path.endsWith('/') ? path : (file ?? '').replace(/[^/]*$/, '');
      if (path.endsWith('/')) return [];
      const name = before ?? behind;
      return file && others.length === 0 && (!name || new RegExp(`\\b${name}\\b`).test(read(file))) ? [] : [said];
    },
  );
}

const pages = [...read('app/ui/settings/settings-pages.ts').matchAll(/^ {2}(\w+): \{\n +title: '([^']+)'/gm)];
const isPage = (said: string) => pages.some(([, id, title]) => said === id || said === title);
/** Claude and OpenAI have these, and agents and people are sent there, too. */
const elsewhere = ['Billing', 'Organization'];
const spoken = files.filter((name) =>
  /^(?:app|common|desktop|resources|runtime)\/.*(?<!\.test)\.(?:tsx?|md)$/.test(name),
);
const labels = spoken.flatMap((name) => (/^(?:app|common)\//.test(name) ? read(name).replace(/ › .*/g, '') : []));
for (const file of spoken) {
  const text = read(file);
  for (const [place, id = ''] of text.matchAll(/#\/settings\/(\w+)/g)) if (!isPage(id)) lost.add(`${file}: ${place}`);
  // What stands behind another program's name is in its settings.
  for (const [place, page = '', row] of text.matchAll(/(?<!› )Settings › ([A-Z]\w+)(?: › ([A-Z][\w ]*\w))?/g))
    if (!elsewhere.includes(page) && !(isPage(page) && (!row || labels.some((label) => label.includes(row)))))
      lost.add(`${file}: ${place}`);
}

/** The methods and tools, of which skills and maps tell agents. */
const callable = new Set(
  files.flatMap((file) => {
    const names = file.startsWith('common/methods/') ? /^ {2}'([\w.]+)': \w/gm : /^ +name: '([a-z]\w*\.[\w.]+)',$/gm;
    return /^(?:common\/methods|runtime)\/.*(?<!\.test|-support)\.ts$/.test(file)
      ? [...read(file).matchAll(names)].map(([, name = '']) => name)
      : [];
  }),
);
const families = new Set([...callable].map((name) => name.replace(/\..*/, '')));
for (const file of files.filter((name) => /^resources\/.*\.md$/.test(name)))
  for (const [name, family = ''] of read(file).matchAll(/(?<![\w./@-])([a-z]\w*)(?:\.[a-z][\w-]*)+/gi))
    if (families.has(family) && !callable.has(name) && !/\.(?:css|csv|db|json|md)[\w-]*$/.test(name))
      lost.add(`${file}: ${name}`);

if (lost.size > 0) {
  console.error(`These signposts lead nowhere:\n${[...lost].join('\n')}`);
  process.exitCode = 1;
}
