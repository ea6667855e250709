import { existsSync, statSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { lostAt } from '../../security/gate/yes.ts';
import type { Services } from '../../services.ts';
import { colleagueView, threadOfTurn } from '../../visibility/colleague-turn.ts';
import { verdictFor } from '../pipeline/pass-gate.ts';
import type { ToolContext, ToolRun } from '../tool-context.ts';
import { entriesUnder } from './entries-under.ts';
import { stateOfEntry } from './trees.ts';
import { baseFolder, shownPath } from './workspace-paths.ts';

const maxFiles = 5000;
const maxLookMs = 2 * secondMs;
/** Of the files that a command writes or removes. */
const mostFollowed = 500;
const shortCommandMs = 5 * secondMs;
/** By context and path: the state of the file that the agent has read or left; empty for none. A context knows nothing of another one's turns. */
const seen = new WeakMap<Services, Map<string, string>>();

export function noteSeen(context: ToolContext, path: string): void {
  const [known, key] = [seenIn(context.services), keyOf(context, path)];
  known.delete(key);
  known.set(key, stateOfFile(path));
  const [oldest] = known.keys();
  if (known.size > maxFiles && oldest !== undefined) known.delete(oldest);
}

/** Its own step has written or removed these. */
export function noteLeft(context: ToolContext, paths: readonly string[]): void {
  const gone = new Set(paths.filter((path) => !existsSync(path)));
  const below =
    gone.size > 0 ? knownPaths(context).filter((path) => pathsAbove(path).some((one) => gone.has(one))) : [];
  for (const path of [...below, ...paths]) noteSeen(context, path);
}

/**
 * For a command, which says only in part what it does. Gives what is called at its end: what it has written or removed of
 * `named`, it has left so, and a short one has removed whatever is gone of what the agent knew.
 */
export function followCommand(context: ToolContext, named: readonly string[]): () => void {
  const stateOf = (path: string) => stateOfFile(path) || existsSync(path);
  const before = new Map(named.slice(0, mostFollowed).map((path) => [path, stateOf(path)]));
  const there = knownPaths(context).slice(-mostFollowed).filter(existsSync);
  const start = performance.now();
  return () => {
    // Somebody may have tidied up during a long one.
    const isShort = performance.now() - start < shortCommandMs;
    const gone = isShort ? there.filter((path) => !existsSync(path)) : [];
    // What a failed one has left alone, the agent knows no better than before.
    noteLeft(context, [...gone, ...[...before].flatMap(([path, state]) => (stateOf(path) === state ? [] : path))]);
  };
}

function knownPaths(context: ToolContext): string[] {
  const places = keysOf(context, '');
  return [...seenIn(context.services)].flatMap(([key, state]) => {
    const place = state && places.find((one) => key.startsWith(one));
    return place ? key.slice(place.length) : [];
  });
}

/** The nearest first, with itself. */
function pathsAbove(path: string): string[] {
  const folder = dirname(path);
  return folder === path ? [path] : [path, ...pathsAbove(folder)];
}

/** Nothing goes there, or only what the agent has read or left. */
export function isKnown(context: ToolContext, path: string): boolean {
  const state = stateOfFile(path);
  // A folder has none: what is in it may be anybody's.
  return isEmpty(path) || (state !== '' && seenState(context, path) === state);
}

/** Why the agent may not write over the file: it would replace what somebody has saved since it looked. */
export function whyChanged(context: ToolContext, path: string): string | undefined {
  const [was, now] = [seenState(context, path), stateOfFile(path)];
  if (was === undefined || was === now || isEmpty(path)) return undefined;
  return refusal(context, path, 'was changed since I last read or wrote it');
}

/** The same for a file that it never read, unless the person was shown what goes. */
export function whyUnread(context: ToolRun, path: string): string | undefined {
  if (isEmpty(path) || seenState(context, path) !== undefined) return undefined;
  if (context.yes.named?.lost?.includes(lostAt(path, stateOfFile(path)))) return undefined;
  return refusal(context, path, 'holds something that I have not read');
}

/**
 * Refuses to write where a file was, or its whole folder, that somebody has renamed, moved or deleted: it would come back
 * without what they have written since. Once the agent has heard so, it may begin a new one there.
 */
export async function refuseGone(context: ToolContext, path: string): Promise<void> {
  if (existsSync(path)) return;
  const top = pathsAbove(path).findLast((one) => !existsSync(one)) ?? path;
  const gone = knownPaths(context).filter((one) => pathsAbove(one).includes(top));
  const was = gone.map((one) => seenState(context, one)).find(Boolean);
  for (const one of gone) noteSeen(context, one);
  if (!was) return;
  const place = await placeNow(context, path, was);
  const now = place ? `It is ${shownPath(context, place)} now` : 'It was renamed, moved or deleted';
  throw new OstrelError(
    'conflict',
    `${shownPath(context, path)} is not there any more. ${now}, so nothing was written. I go on with the file where it is; if a new one is wanted here all the same, I write it with the next call.`,
  );
}

/** Of the file that lay at `path`, as far as the agent may look around. It keeps its number on the disk. */
async function placeNow(context: ToolContext, path: string, was: string): Promise<string | undefined> {
  if (colleagueView(context.services, context.runId)) return undefined;
  const [ino, , savedAt] = was.split(' ').map(Number);
  const until = performance.now() + maxLookMs;
  const roots = [existingFolder(path), baseFolder(context)].filter(
    (root) => verdictFor(context, { capability: 'read', path: root, isFolder: true, isDeep: true }) === 'open',
  );
  for await (const entry of entriesUnder([...new Set(roots)], context)) {
    const stats = entry.isFile ? await lstat(entry.path).catch(() => undefined) : undefined;
    // The number of a deleted one goes to a new file.
    if (stats && stats.ino === ino && stats.birthtimeMs <= (savedAt ?? 0) + 1) return entry.path;
    if (performance.now() > until) return undefined;
  }
  return undefined;
}

function existingFolder(path: string): string {
  const folder = dirname(path);
  return existsSync(folder) || folder === path ? folder : existingFolder(folder);
}

function refusal(context: ToolContext, path: string, why: string): string {
  return `${shownPath(context, path)} ${why}, so nothing was written. I read it first, then write it with what is still wanted of it, or take another name.`;
}

/** As `Yes` names it. */
export function stateOfFile(path: string): string {
  const stats = attempt(() => statSync(path));
  return stats?.isFile() ? stateOfEntry(stats) : '';
}

function isEmpty(path: string): boolean {
  const stats = attempt(() => statSync(path));
  return !stats || (stats.isFile() && stats.size === 0);
}

function seenState(context: ToolContext, path: string): string | undefined {
  return keysOf(context, path).flatMap((key) => seenIn(context.services).get(key) ?? [])[0];
}

/** A part begins with what its origin knows. */
function keysOf(context: ToolContext, path: string): string[] {
  const { split } = context;
  return [keyOf(context, path), ...(split ? [keyOf(context, path, split.parentThread)] : [])];
}

function keyOf(context: ToolContext, path: string, thread = threadOfTurn(context.services, context)): string {
  return [context.fromPc, context.agent.id, thread, path].join('\n');
}

function seenIn(services: Services): Map<string, string> {
  const known = seen.get(services) ?? new Map<string, string>();
  if (!seen.has(services)) {
    seen.set(services, known);
    services.bus.on('ids.moved', () => known.clear());
  }
  return known;
}
