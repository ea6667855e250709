import { hash } from 'node:crypto';
import { canonicalJson } from '../../../../common/canonical-json.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { asObject, asText, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';

/** A running turn as linked PCs tell each other of it, under short keys. */
export type WireEntry = JsonObject & { i: string; a: string; t: number };

export const maxRuns = 100;
const maxNoteChars = 300;
const maxChats = 20;
const maxEntryChars = 4000;

const keys: Record<string, string> = {
  runId: 'i',
  agentId: 'a',
  conversationId: 'c',
  taskId: 'k',
  note: 'n',
  startedAt: 't',
  model: 'o',
  modelName: 'm',
  effort: 'e',
  engine: 'g',
  temperature: 'tp',
  temperatureSent: 'ts',
  origin: 'r',
  split: 'sp',
  fold: 'f',
  step: 'p',
  chats: 'ch',
};
const names = Object.fromEntries(Object.entries(keys).map(([name, key]) => [key, name]));

/** What a page reads of an entry, and as what. */
const kinds = {
  conversationId: 'string',
  taskId: 'string',
  note: 'string',
  step: 'string',
  model: 'string',
  modelName: 'string',
  effort: 'string',
  engine: 'string',
  waitsOn: 'string',
  waitsFor: 'string',
  temperature: 'number',
  temperatureSent: 'boolean',
  background: 'boolean',
  origin: 'object',
  heard: 'object',
  split: 'object',
} as const;

export function entryWire(activity: object): WireEntry | undefined {
  const { deviceId: _pc, toolCalls: _calls, note, step, chats, heard, ...more } = activity as JsonObject;
  const entry = dropUndefined({
    ...more,
    note: firstChars(asText(note), maxNoteChars),
    step: firstChars(asText(step), maxNoteChars) || undefined,
    chats: Array.isArray(chats) ? chats.filter((id) => typeof id === 'string').slice(0, maxChats) : undefined,
    heard: isPlainObject(heard) ? Object.fromEntries(Object.entries(heard).slice(-maxChats)) : undefined,
  });
  return soundEntry(Object.fromEntries(Object.entries(entry).map(([name, value]) => [keys[name] ?? name, value])));
}

/** In a whole list the entries go under their long names. */
export function longForm(entry: WireEntry): JsonObject {
  const { step, chats, ...activity } = withNames(entry);
  return dropUndefined({ activity, step, chats });
}

export function fromLongForm(value: unknown): WireEntry | undefined {
  const { activity, step, chats } = asObject(value);
  return isPlainObject(activity) ? entryWire({ ...activity, step, chats }) : undefined;
}

export function soundEntry(value: unknown): WireEntry | undefined {
  const { i, a, t } = asObject(value);
  const isNamed = typeof i === 'string' && i.length > 0 && i.length <= 200 && typeof a === 'string';
  const isSound = isNamed && typeof t === 'number' && JSON.stringify(value).length <= maxEntryChars;
  return isSound ? (value as WireEntry) : undefined;
}

/** For this PC's pages. */
export function activityOn(deviceId: string, entry: WireEntry): LiveActivity {
  const named = withNames(entry);
  const read = Object.entries(kinds).filter(([name, kind]) => typeof named[name] === kind && named[name] !== null);
  return {
    ...Object.fromEntries(read.map(([name]) => [name, named[name]])),
    runId: entry.i,
    agentId: entry.a,
    startedAt: entry.t,
    deviceId,
    chats: Array.isArray(entry.ch) ? entry.ch.filter((id) => typeof id === 'string').slice(0, maxChats) : [],
  };
}

/** Short, and equal on two PCs that hold the same entries. */
export function entriesHash(entries: ReadonlyMap<string, WireEntry>): string {
  return hash('sha1', canonicalJson(Object.fromEntries(entries))).slice(0, 6);
}

function withNames(entry: WireEntry): JsonObject {
  return Object.fromEntries(Object.entries(entry).map(([key, value]) => [names[key] ?? key, value]));
}
