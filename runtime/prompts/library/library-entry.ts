import { dropUndefined } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import { asNumber, asText } from '../../../common/json.ts';
import { countOf, firstChars, oneLine } from '../../../common/text/cut-text.ts';

/** A skill or a note of the public library. */
export interface LibraryEntry {
  id: string;
  kind: 'skill' | 'note';
  name: string;
  description: string;
  /** An SPDX id. */
  license: string;
  author: string;
  /** "owner/repository". It is empty, like `path` and `commit`, for an entry that a company shared. */
  repo: string;
  path: string;
  commit: string;
  /** Of its `SKILL.md` after `hashNormalize`. */
  hash: string;
  /** Those beside `SKILL.md`. */
  files: string[];
  ghStars: number;
  /** The sum of its ratings. */
  stars: number;
  votes: number;
  uses: number;
  updated: string;
  /** The short key of the company that shared it. */
  owner?: string;
}

const allowedLicenses = [
  'MIT',
  'Apache-2.0',
  'BSD-2-Clause',
  'BSD-3-Clause',
  'ISC',
  '0BSD',
  'Unlicense',
  'CC0-1.0',
  'CC-BY-4.0',
  'MPL-2.0',
];

/** Nothing for an entry that cannot be used. What becomes part of an address is checked strictly. */
export function readLibraryEntry(raw: JsonObject): LibraryEntry | undefined {
  const text = (key: string, max: number) => firstChars(asText(raw[key]), max);
  const amount = (key: string) => Math.max(0, asNumber(raw[key]) ?? 0);
  const { kind } = raw;
  const [id, hash, repo] = [text('id', 81), text('hash', 65), text('repo', 202)];
  const [path, commit] = repo ? [text('path', 300), text('commit', 65)] : ['', ''];
  if (!/^[\w.-]{1,80}$/.test(id) || !isRelativePath(id) || !/^[0-9a-f]{64}$/.test(hash)) return undefined;
  if (kind !== 'skill' && kind !== 'note') return undefined;
  const isRepo = /^[\w.-]{1,100}\/[\w.-]{1,100}$/.test(repo) && isRelativePath(repo);
  if (repo && !(isRepo && (!path || isRelativePath(path)) && /^[0-9a-f]{7,64}$/.test(commit))) return undefined;
  const files = Array.isArray(raw.files) ? raw.files.map(asText) : [];
  return dropUndefined({
    id,
    kind,
    name: text('name', 80) || id,
    description: text('description', 1024),
    license: text('license', 80),
    author: text('author', 120),
    repo,
    path,
    commit,
    hash,
    files: files.filter((file) => file.length <= 300 && isRelativePath(file) && file.toLowerCase() !== 'skill.md'),
    ghStars: amount('ghStars'),
    stars: amount('stars'),
    votes: Math.floor(amount('votes')),
    uses: Math.floor(amount('uses')),
    updated: dayOrEmpty(text('updated', 10)),
    owner: text('owner', 64) || undefined,
  });
}

export function isRelativePath(path: string): boolean {
  return path.split('/').every((part) => /^[\w.-]+$/.test(part) && part !== '.' && part !== '..');
}

export function dayOrEmpty(text: string): string {
  return /^\d{4}-\d\d-\d\d$/.test(text) ? text : '';
}

export function entryVersion({ hash }: LibraryEntry): string {
  return hash.slice(0, 12);
}

/** Line ends and indentation do not make a text another one. */
export function hashNormalize(text: string): string {
  return oneLine(text.replace(/^\uFEFF/, ''));
}

/** Whether an entry under this licence may be passed on. */
export function isAllowedLicense(license: string): boolean {
  return allowedLicenses.includes(license.trim());
}

export function scriptsNote(count: number): string {
  return `It brings ${countOf(count, 'script file')}. They are a stranger's code: I read one (library.open {id, file}) before I keep or run it.`;
}
