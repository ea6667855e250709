// What turns for others write stays those people's word until the owner has seen it. A file is known by what it holds, so it
// is found again after a move, in a copy and after a restart.
import { type Stats, statSync } from 'node:fs';
import { basename } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { realPathReadings, realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import type { Services } from '../../services.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { type DirectNeeds, isFromDirect } from '../../visibility/whom-it-reaches.ts';
import type { GateRequest } from './gate-request.ts';
import { wordsInFiles } from './words-in-files.ts';

type Known = Pick<Services, 'kv' | 'clock' | 'runs' | 'paths'>;

/** Nobody among `people` when it is the owner's. */
export interface Content {
  people: readonly string[];
  path: string;
  /** It was written for the owner in a 1:1. */
  alone?: true;
  size?: number;
  /** Those whom the owner has let read it all the same. */
  shown?: readonly string[];
}

/** What a turn may be writing until it ends: one file, or with its commands any. `from` is when it was allowed. */
interface Writing extends Pick<Content, 'people' | 'alone'> {
  path?: string;
  /** What the file held before. */
  was?: string;
  from: number;
  to?: number;
}

/** By the turn and the path. */
const writings = 'files-being-written';
const maxContents = 2000;
const maxWritings = 500;
/** Of a larger file, its state on the disk stands for what it holds. */
const maxHashed = 8 * mebibyte;
const wordsOfCommand = /"([^"\n]+)"|'([^'\n]+)'|([^\s"'`;|&<>()=,]+)/g;
const maxNamed = 20;
const maxNameChars = 300;

/** Called for each step that the gate lets through. */
export function noteWriting(services: Known & DirectNeeds, request: GateRequest): void {
  const { runId, capability, path, elsewhere, summary, given = '' } = request;
  if (!runId || elsewhere) return;
  const others = colleaguesBehind(services, runId);
  const named = capability === 'write' && path ? realPathReadings(path, services.paths.workspace) : [];
  const isFolder = named.some((real) => statsOf(real)?.isDirectory());
  if (others.length > 0 && (isFolder || capability === 'commands' || capability === 'computer'))
    keep(services, runId, { people: others });
  const words = othersWords(services);
  const written = capability === 'commands' ? namedIn(services, given, request.cwd) : named;
  const alone = written.length > 0 && others.length === 0 && isFromDirect(services, runId);
  // A command may write on in what it names.
  const isNamed = (one: string) => capability === 'commands' && `${summary} ${given}`.includes(basename(one));
  const touched = new Set([...(alone ? written : named), ...(words?.paths.filter(isNamed) ?? [])]);
  for (const real of isFolder ? [] : touched) {
    // An agent that works for the owner writes on in what others left, and the owner has not seen that either.
    const people = others.length > 0 ? others : (words?.of(real)?.people ?? []);
    const isAlone = alone && written.includes(real);
    if (people.length > 0 || isAlone || writingsNow(services).some((one) => !one.path && !one.to))
      keep(services, runId, { people, path: real, was: contentKey(real), ...(isAlone && { alone: true }) });
  }
}

/** The files of the workspace that a command names: what it changes of them is what its agent wrote. */
function namedIn({ paths: { workspace } }: Known, command: string, cwd = workspace): string[] {
  const words = [...command.matchAll(wordsOfCommand)].map(([, ...forms]) => forms.find(Boolean) ?? '');
  const names = words.filter((word) => /[./]/.test(word) && !/^-|:\/\//.test(word) && word.length <= maxNameChars);
  return [...new Set(names)]
    .slice(0, maxNamed)
    .flatMap((name) => attempt(() => realPathReadings(name, cwd)) ?? [])
    .filter((real) => realPathWithin(workspace, real) && !statsOf(real)?.isDirectory());
}

/** The people whose words a file holds, by its path; nobody once the owner has seen them. */
interface OthersWords {
  of(path: string): { people: readonly string[]; content: string } | undefined;
  /** Where such words were written. */
  paths: string[];
}

/** Nothing while no turn for others has written anything. */
export function othersWords(services: Known): OthersWords | undefined {
  const open = writingsNow(services);
  const known = contentsNow(services);
  if ([...open, ...known.values()].every((one) => one.alone)) return undefined;
  return {
    of(path) {
      const real = resolveRealPath(path, services.paths.workspace);
      const [stats, content] = [statsOf(real), contentKey(real)];
      if (!stats || !content) return undefined;
      const ofFile = open.filter((one) => one.path === real && one.was !== content);
      const isThen = ({ path: one, from, to = Infinity }: Writing) =>
        !one && [stats.mtimeMs, stats.ctimeMs].some((at) => at >= from && at <= to);
      const found = ofFile.length > 0 ? ofFile : open.filter(isThen);
      const people = known.get(content)?.people ?? found.flatMap((one) => one.people);
      return { people: [...new Set(people)], content };
    },
    paths: [...known.values(), ...open].flatMap((one) => (one.path && one.people.length > 0 ? one.path : [])),
  };
}

/** A file with others' words, and what it held when it was looked at. */
export interface UnseenText {
  path: string;
  content: string;
  size: number;
}

/** Those of the files that hold others' words. Whatever hands agents files that they obey leaves these out. */
export function unseenAmong(services: Known, paths: readonly string[]): UnseenText[] {
  const words = othersWords(services);
  return paths.flatMap((path) => {
    const { people = [], content = '' } = words?.of(path) ?? {};
    return people.length > 0 ? { path, content, size: statsOf(path)?.size ?? 0 } : [];
  });
}

/** The owner has seen all that the file holds, or has written it: it is theirs until it changes. */
export function noteOwners(services: Known, path: string, seen?: string): void {
  const { people = [], content } = othersWords(services)?.of(path) ?? {};
  if (content && people.length > 0 && (seen ?? content) === content)
    services.kv.set(wordsInFiles, content, { people: [], path }, services.clock.now());
}

/** Once a turn has ended, what its files hold tells whose they are; whoever changes them later writes their own. */
export function settleWritings(services: Known): void {
  const { kv, clock, runs } = services;
  for (const { key, value } of kv.list<Writing>(writings)) {
    const run = runs.get(key.slice(0, key.indexOf(' ')));
    if (!value || value.to || (run && !run.endedAt)) continue;
    const { people, path, was, alone } = value;
    if (!path) {
      kv.set(writings, key, { ...value, to: run?.endedAt ?? clock.now() }, clock.now());
      continue;
    }
    const content = contentKey(path);
    if (content && content !== was && !kv.has(wordsInFiles, content))
      kv.set(wordsInFiles, content, { people, path, ...(alone && { alone, size: sizeOf(path) }) }, clock.now());
    kv.delete(writings, key);
  }
  const [ofOthers, ofOwner] = [(one?: Content) => !one?.alone, (one?: Content) => one?.alone === true];
  for (const isMeant of [ofOthers, ofOwner]) forgetOldest(kv, wordsInFiles, maxContents, isMeant);
}

/** What the files hold that were written for the owner in a 1:1, until others write there. */
export function ownersAlone(services: Known): { of(path: string): Content | undefined; paths: string[] } | undefined {
  const open = writingsNow(services).filter(({ alone, path = '', was }) => alone && contentKey(path) !== was);
  const known = contentsNow(services);
  const own = [...known.values()].filter((one) => one.alone);
  if (open.length + own.length === 0) return undefined;
  const sizes = new Set(own.map(({ size }) => size));
  const paths = new Set([...own, ...open].flatMap(({ path }) => path ?? []));
  return {
    of(path) {
      const real = resolveRealPath(path, services.paths.workspace);
      const size = sizeOf(real);
      // The owner may have gone on with it, or moved it.
      if (!size || !(paths.has(real) || sizes.has(size))) return undefined;
      const found = known.get(contentKey(real) ?? '');
      if (found) return found.alone && found;
      return paths.has(real) ? { people: [], path: real, alone: true, size } : undefined;
    },
    paths: [...paths],
  };
}

/** The owner has let these people have the file. */
export function noteShown(services: Known, path: string, people: readonly string[]): void {
  const found = ownersAlone(services)?.of(path);
  const content = found && contentKey(resolveRealPath(path, services.paths.workspace));
  if (!content) return;
  const shown = [...new Set([...(found.shown ?? []), ...people])];
  services.kv.set(wordsInFiles, content, { ...found, shown }, services.clock.now());
}

function keep({ kv, clock }: Known, runId: string, writing: Omit<Writing, 'from'>): void {
  const from = clock.now();
  if (kv.insert(writings, `${runId} ${writing.path ?? ''}`, { ...writing, from }, from))
    forgetOldest(kv, writings, maxWritings);
}

function contentsNow({ kv }: Known): Map<string, Content> {
  return new Map(kv.list<Content>(wordsInFiles).flatMap(({ key, value }) => (value ? [[key, value]] : [])));
}

function writingsNow({ kv }: Known): Writing[] {
  return kv.list<Writing>(writings).flatMap(({ value }) => value ?? []);
}

function forgetOldest(kv: Services['kv'], ns: string, most: number, isMeant = (_?: Content) => true): void {
  if (kv.keys(ns).length <= most) return;
  const oldest = kv
    .list<Content>(ns)
    .filter(({ value }) => isMeant(value))
    .sort((a, b) => a.updatedAt - b.updatedAt);
  const excess = Math.max(0, oldest.length - most);
  for (const { key } of oldest.slice(0, excess)) kv.delete(ns, key);
}

/** Nothing for what holds nothing. */
function contentKey(real: string): string | undefined {
  const stats = statsOf(real);
  if (!stats?.isFile() || stats.size === 0) return undefined;
  if (stats.size > maxHashed) return sha256Hex([real, stats.ino, stats.size, stats.mtimeMs, stats.ctimeMs].join('\n'));
  const bytes = attempt(() => readFileSync(real));
  return bytes && sha256Hex(bytes);
}

function sizeOf(real: string): number | undefined {
  const stats = statsOf(real);
  return stats?.isFile() ? stats.size : undefined;
}

function statsOf(real: string): Stats | undefined {
  return attempt(() => statSync(real, { throwIfNoEntry: false }));
}
