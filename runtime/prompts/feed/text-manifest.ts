import { dropUndefined } from '../../../common/columns.ts';
import { compareVersions } from '../../../common/compare-versions.ts';
import { asObject, isPlainObject } from '../../../common/json.ts';
import { sha256Hex } from '../../../machine/encodings.ts';

const taskNeeds = ['trust', 'feedback', 'reply'] as const;

export type TaskNeed = (typeof taskNeeds)[number];

interface ManifestEntry {
  v: number;
  sha256: string;
  minApp?: string;
  maxApp?: string;
}

export interface TaskEntry extends ManifestEntry {
  /** YYYY-MM-DD. A company that was founded later never gets the task. */
  date: string;
  needs?: TaskNeed[];
}

/** `texts.json`: the version and hash of every shipped text and of every task from the makers, by path. */
export interface TextManifest {
  texts: Record<string, ManifestEntry>;
  tasks: Record<string, TaskEntry>;
}

const appVersionPattern = /^v?(\d+)(?:\.(\d+))?(?:\.(\d+))?(?:\.\d+)?(-[0-9a-z.-]+)?$/i;

/** No such path can lead out of the folder it is joined to. */
export function isFeedPath(path: string): boolean {
  return /^(?:prompts|security|skills|tasks)(?:\/[a-z0-9][a-z0-9._-]*)+\.md$/i.test(path);
}

/** A checkout on Windows changes line ends; neither the text nor its hash may depend on that. */
export function feedText(raw: string): string {
  return raw.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n');
}

export function feedTextHash(text: string): string {
  return sha256Hex(feedText(text));
}

export function inAppRange({ minApp, maxApp }: ManifestEntry, app: string): boolean {
  const against = (bound = '') => compareVersions(app, bound);
  return !(against(minApp) < 0 || against(maxApp) > 0);
}

/** An entry that breaks a rule is left out; the rest stands. */
export function readTextManifest(value: unknown): TextManifest {
  return readManifestLists(isPlainObject(value) && value.format === 1 ? value : {});
}

export function readManifestLists({ texts, tasks }: { texts?: unknown; tasks?: unknown }): TextManifest {
  return { texts: readList(texts, false, readManifestEntry), tasks: readList(tasks, true, readTaskEntry) };
}

function readList<Entry>(list: unknown, ofTasks: boolean, read: (value: unknown) => Entry | undefined) {
  const entries: Record<string, Entry> = {};
  for (const [path, value] of Object.entries(asObject(list))) {
    const entry = isFeedPath(path) && /^tasks\//i.test(path) === ofTasks && read(value);
    if (entry) entries[path] = entry;
  }
  return entries;
}

function readManifestEntry(value: unknown): ManifestEntry | undefined {
  if (!isPlainObject(value)) return undefined;
  const { v, sha256, minApp, maxApp } = value;
  if (typeof v !== 'number' || !Number.isInteger(v) || v < 1) return undefined;
  if (typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/.test(sha256)) return undefined;
  return isAppBound(minApp) && isAppBound(maxApp) ? dropUndefined({ v, sha256, minApp, maxApp }) : undefined;
}

function readTaskEntry(value: unknown): TaskEntry | undefined {
  const entry = readManifestEntry(value);
  if (!entry || !isPlainObject(value)) return undefined;
  const { date, needs = [] } = value;
  if (typeof date !== 'string' || !/^\d{4}-\d{2}-\d{2}$/.test(date)) return undefined;
  if (!Array.isArray(needs) || !needs.every((need) => taskNeeds.includes(need))) return undefined;
  return { ...entry, date, ...(needs.length > 0 && { needs }) };
}

function isAppBound(value: unknown): value is string | undefined {
  return value === undefined || (typeof value === 'string' && appVersionPattern.test(value));
}
