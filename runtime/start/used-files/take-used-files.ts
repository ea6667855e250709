import { existsSync, lstatSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, extname, isAbsolute, join, resolve, sep } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { escapeRegExp } from '../../../common/text/escape.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { isHeldFile } from '../../../machine/files/held-files.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { samePath } from '../../../machine/files/path-keys.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { copyTree } from '../../backup/copy/copy-tree.ts';
import { innerLinkText } from '../../backup/copy/link-text.ts';
import { absolutizeLinks, existingPath } from '../../media/absolutize-links.ts';
import { workspaceSkills } from '../../media/clean-up/named-in-texts.ts';
import type { Services } from '../../services.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import { homeWorkspace } from '../../storage/workspace/choose-workspace.ts';
import { keepTaken, readTaken, type Taken } from '../../storage/workspace/taken-files.ts';

const longestPath = 1024;

type Needs = Pick<Services, 'paths' | 'db' | 'kv' | 'agents' | 'clock' | 'log' | 'host' | 'outside'>;

const halfCopy = '.taking.part';

/**
 * Gives a company that has worked in another one's folder copies of what its skills, agents and lines use there. Nothing
 * is ever written over, so a start that is cut off is carried on by the next one.
 */
export async function takeUsedFiles(services: Needs): Promise<void> {
  const { kv, clock, paths, log, host, outside } = services;
  const from = homeWorkspace(outside.home);
  if (samePath(from, paths.workspace)) return;
  const taken = readTaken(kv) ?? begun(await usedIn(services, from));
  keepTaken(kv, taken, clock.now());
  if (taken.left.length === 0) return;
  await host.extendBoot?.('restore').catch(() => {});
  const left: string[] = [];
  for (const path of taken.left) {
    try {
      await copyOnce(from, paths.workspace, path);
    } catch (error) {
      left.push(path);
      log.warn('a file of the shared workspace was not copied', { path, error: errorText(error) });
    }
  }
  const mentions = new Mentions(from);
  const isHere = (path: string) => existsSync(join(paths.workspace, path));
  for (const file of textFiles(paths)) {
    const text = readFileSync(file, 'utf8');
    const moved = mentions.moved(text, paths.workspace, isHere);
    if (moved !== text) writeFileAtomic(file, moved);
  }
  keepTaken(kv, { ...taken, left }, clock.now());
}

function begun(used: Set<string>): Taken {
  const isInside = (path: string) => [...used].some((other) => path.startsWith(other + sep));
  const paths = [...used].filter((path) => !isInside(path)).sort();
  return { paths, left: paths };
}

async function usedIn({ db, agents, paths }: Needs, from: string): Promise<Set<string>> {
  const agentIds = agents.list().map(({ id }) => id);
  if (agentIds.length === 0) return new Set();
  const hasSkills = existsSync(join(paths.workspace, 'skills'));
  const skills = [...(hasSkills ? [] : ['skills']), ...agentIds.map((id) => join('agents', id))];
  const used = skills.filter((path) => existsSync(join(from, path)));
  const mentions = new Mentions(from);
  for (const text of linesNaming(db, from)) used.push(...mentions.in(text));
  const texts = [...textFiles(paths), ...skills.flatMap((path) => textsBelow(join(from, path)))];
  used.push(...texts.flatMap((file) => usedByText(file, from)));
  return new Set(used.filter((path) => path !== '' && !path.startsWith('.worktrees')));
}

function linesNaming(db: Needs['db'], folder: string): string[] {
  const rows = db.all<{ text: string }>(
    `WITH texts AS (
       SELECT body AS text FROM messages
       UNION ALL SELECT concat_ws(char(10), notes, result, files, widget) FROM tasks
       UNION ALL SELECT payload FROM schedules)
     SELECT text FROM texts WHERE instr(text, ?)`,
    [basename(folder)],
  );
  return rows.map(({ text }) => text);
}

/** Agents' texts also name files from the workspace on, and so do the settings of mail and apps. */
function usedByText(file: string, from: string): string[] {
  const text = readFileSync(file, 'utf8');
  const mentions = new Mentions(from);
  if (extname(file) !== '.json') return mentions.in(absolutizeLinks((name) => existingPath(from, name), text));
  const values = [...text.matchAll(/"([^"\\]*[./][^"\\]*)"/g)].map(([, value = '']) => value);
  const inside = values.filter((value) => !isAbsolute(value) && !/^[.\s]|\.\./.test(value));
  return [...mentions.in(text), ...inside.filter((value) => existsSync(join(from, value)))];
}

function textFiles({ data, workspace }: Needs['paths']): string[] {
  const { agents, prompts, modes, connectors } = dataEntries;
  const folders = [agents, prompts, modes, connectors, 'memory'].map((name) => join(data, name));
  return [...folders, ...workspaceSkills(workspace)].flatMap(textsBelow);
}

function textsBelow(folder: string): string[] {
  const entries = attempt(() => readdirSync(folder, { recursive: true, withFileTypes: true })) ?? [];
  return entries
    .filter((entry) => entry.isFile() && /\.(?:md|json|txt|ya?ml)$/i.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((file) => (attempt(() => statSync(file).size) ?? Infinity) <= mebibyte);
}

/** Built aside, so that what stands under its name is whole. */
async function copyOnce(from: string, to: string, path: string): Promise<void> {
  const [source, target, aside] = [join(from, path), join(to, path), join(to, halfCopy)];
  if (lstatSync(target, { throwIfNoEntry: false })) return;
  rmSync(aside, { recursive: true, force: true });
  const linkText = (inside: string, leadsTo: string) => {
    const link = join(source, inside);
    return innerLinkText(from, link, leadsTo) ?? resolve(dirname(link), leadsTo);
  };
  const leaveOut = (file: string, links: number) => links > 1 && isHeldFile(file);
  await copyTree(source, aside, { leaveOut, linkText, timestamps: true, flush: true });
  mkdirSync(dirname(target), { recursive: true, mode: 0o700 });
  renameSync(aside, target);
}

/** Finds what a text names in a folder of the home folder, by full paths in prose, Markdown or JSON. */
class Mentions {
  readonly #start: RegExp;

  constructor(private readonly folder: string) {
    const spellings = new Set([inJson(folder), folder, `~/${basename(folder)}`]);
    this.#start = new RegExp(`(?:${[...spellings].map(escapeRegExp).join('|')})(?![\\p{L}\\p{N}_-])`, 'gu');
  }

  /** Paths from the folder on; "" for the folder itself. */
  in(text: string): string[] {
    return [...text.matchAll(this.#start)].flatMap((found) => this.#namedAt(text, found.index + found[0].length) ?? []);
  }

  /** The text with `to` in place of the folder, wherever something is named that `moves`. */
  moved(text: string, to: string, moves: (path: string) => boolean): string {
    return text.replace(this.#start, (start, at: number) => {
      const path = this.#namedAt(text, at + start.length);
      if (path === undefined || !moves(path)) return start;
      return start.includes('\\\\') ? inJson(to) : to;
    });
  }

  /** Words that follow a path are a part of it only if such a file exists. */
  #namedAt(text: string, at: number): string | undefined {
    const [rest = ''] = /^[\\/]+[^"<>|*?`\u0000-\u001f]+/.exec(text.slice(at, at + longestPath)) ?? [];
    const path = sep === '/' ? rest : rest.replace(/[\\/]+/g, sep);
    for (let end = path.length; end > 1; end--) {
      const mayEnd = end === path.length || !/[\p{L}\p{N}\\/]/u.test(path[end] ?? '');
      if (mayEnd && existsSync(join(this.folder, path.slice(0, end)))) {
        return withoutEnd(join(path.slice(1, end)), /[\\/]/);
      }
    }
    return /^[\\/]*$/.test(path) ? '' : undefined;
  }
}

function inJson(text: string): string {
  return JSON.stringify(text).slice(1, -1);
}
