// What a session began with, and what it was last told. Losing either costs only a longer prompt, so no failure gets out.

import { attempt } from '../../../common/attempt.ts';
import { isPlainObject } from '../../../common/json.ts';
import type { SystemSection } from '../../prompts/sections/prompt.ts';
import type { Services } from '../../services.ts';
import type { KvStore } from '../../storage/kv-store.ts';
import { starts } from '../../storage/word-copies.ts';
import type { ToolOffer } from '../../tools/offer/tool-offer.ts';
import { toolSpec } from '../../tools/offer/tool-spec.ts';
import type { SentSections } from './prompt-changes.ts';

export interface SessionKey {
  agentId: string;
  thread: string;
  engine: string;
}

export interface SessionStart {
  key: string;
  native: string[];
  hub: string[];
  sections: SystemSection[];
}

export interface VolatileSent {
  sections: SentSections;
  stable?: Record<string, string>;
}

export interface TurnMark {
  /** The engine's own id of a turn. */
  turn: string;
  /** The place in the ledger of the first item that it read. */
  from: number;
  /** What the session had been told before it. */
  sections: SentSections;
}

/** All engines that keep nothing share one history, and so one record of what it was told. */
export const historyKey = 'ledger';

const marks = 'session-turns';
const missed = 'session-missed';
const sent = 'volatile-sent';

export function readSessionStart(kv: KvStore, at: SessionKey, key: string | undefined): SessionStart | undefined {
  const record = attempt(() => kv.get<SessionStart>(starts, rowKey(at)));
  const isWhole = [record?.sections, record?.native, record?.hub].every(Array.isArray);
  return key && record?.key === key && isWhole ? record : undefined;
}

export function saveSessionStart(kv: KvStore, at: SessionKey, record: SessionStart, now: number): void {
  attempt(() => kv.set(starts, rowKey(at), record, now));
}

export function readVolatileSent(kv: KvStore, at: SessionKey, ref: string | undefined): VolatileSent | undefined {
  const record = attempt(() => kv.get<VolatileSent & { ref: string }>(sent, rowKey(at)));
  return ref && record?.ref === ref && isPlainObject(record.sections) ? record : undefined;
}

export function saveVolatileSent(kv: KvStore, at: SessionKey, ref: string, record: VolatileSent, now: number): void {
  attempt(() => kv.set(sent, rowKey(at), { ref, sections: record.sections, stable: record.stable }, now));
}

export function clearVolatileSent(kv: KvStore, at: SessionKey): void {
  attempt(() => kv.delete(sent, rowKey(at)));
}

/** For a session that was forked from another. */
export function copySessionRecords(
  kv: KvStore,
  from: { at: SessionKey; ref: string; promptKey?: string },
  to: { at: SessionKey; ref: string },
  now: number,
): void {
  const start = readSessionStart(kv, from.at, from.promptKey);
  const told = readVolatileSent(kv, from.at, from.ref);
  if (start) saveSessionStart(kv, to.at, start, now);
  if (told) saveVolatileSent(kv, to.at, to.ref, told, now);
}

export function forgetSessionRecords(kv: KvStore, agentId: string, thread: string): void {
  for (const ns of [starts, sent, marks, missed]) attempt(() => kv.deletePrefix(ns, `${agentId}|${thread}|`));
}

/** The turns that the session can be taken back to, oldest first. */
export function readTurnMarks(kv: KvStore, at: SessionKey, ref: string): TurnMark[] {
  const record = attempt(() => kv.get<{ ref: string; turns: TurnMark[] }>(marks, rowKey(at)));
  return record?.ref === ref ? record.turns : [];
}

export function saveTurnMarks(kv: KvStore, at: SessionKey, ref: string, turns: TurnMark[], now: number): void {
  attempt(() => kv.set(marks, rowKey(at), { ref, turns }, now));
}

/** The place in the ledger from which on the session lacks what came: the person stopped a turn that had left nothing in it. */
export function readMissed(kv: KvStore, at: SessionKey, ref: string | undefined): number | undefined {
  const record = attempt(() => kv.get<{ ref: string; from: number }>(missed, rowKey(at)));
  return ref && record?.ref === ref ? record.from : undefined;
}

export function saveMissed(kv: KvStore, at: SessionKey, ref: string, from: number | undefined, now: number): void {
  attempt(() => (from === undefined ? kv.delete(missed, rowKey(at)) : kv.set(missed, rowKey(at), { ref, from }, now)));
}

/** The tools that a session began with, as far as they still exist. */
export function reofferTools(services: Services, record: SessionStart): ToolOffer {
  const { tools } = services;
  const native = record.native.flatMap((name) => tools.get(name) ?? []).map((tool) => toolSpec(services, tool));
  const hub = record.hub.filter((name) => tools.get(name));
  return { native, hub, names: [...new Set([...native.map(({ name }) => name), ...hub])].sort() };
}

function rowKey({ agentId, thread, engine }: SessionKey): string {
  return `${agentId}|${thread}|${engine}`;
}
