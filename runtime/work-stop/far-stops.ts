import { newId } from '../../common/ids.ts';
import { dayMs, minuteMs, secondMs } from '../../common/time/durations.ts';
import { guarded, guardedAsync } from '../../machine/log/log.ts';
import { knows } from '../devices/known-since.ts';
import { unreadLines } from '../org/agent-texts/unread-lines.ts';
import type { Services } from '../services.ts';
import { otherHomes } from '../sync/moves/home-pcs.ts';
import { linesForOthers } from '../turns/input/whose-lines.ts';
import type { EndStoppedLinesNeeds } from './end-stopped-lines.ts';
import { endStoppedLines } from './end-stopped-lines.ts';
import { tellAgain } from './tell-again.ts';

export type FarStopsNeeds = EndStoppedLinesNeeds & Pick<Services, 'devices'>;

/** By agent: what the person stopped of its work on another PC that has yet to confirm it. */
const namespace = 'work.far';
const rememberedMs = 30 * dayMs;
const answerMs = 15 * secondMs;
/** After that, the others have long seen how the turn ended. */
const tookOverMs = 15 * minuteMs;

export interface FarStop {
  agentId: string;
  chatId?: string;
  runId?: string;
  /** What had been written to the agent there: a PC that hears of the stop late may be at newer work. */
  lines?: string[];
  /** The PC where the agent works, which stopped it itself and may be gone before others see that. */
  from?: string;
  /** A PC that may have gone on with the agent, which was stopped here meanwhile. */
  to?: string;
}

/** Before that PC is told. Gives what forgets it. */
export function keepFarStop(
  services: Pick<Services, 'clock' | 'db' | 'kv' | 'chats'>,
  { agentId, chatId, runId }: FarStop,
): () => void {
  const { kv, clock } = services;
  const lines = chatId ? unreadLines(services, agentId, chatId) : undefined;
  return keep({ kv, clock }, { agentId, chatId, runId, lines });
}

function keep({ kv, clock }: Pick<Services, 'kv' | 'clock'>, stop: FarStop): () => void {
  const key = `${stop.agentId}/${newId('stop', clock.now())}`;
  kv.deleteOlder(namespace, clock.now() - rememberedMs);
  kv.set(namespace, key, stop, clock.now());
  return () => void kv.delete(namespace, key);
}

/** The PC can be reached again, and has all that was written here. */
export async function tellFarStops(
  services: Pick<Services, 'log' | 'db' | 'kv' | 'pcs' | 'devices'>,
  pcId: string,
): Promise<void> {
  if (!(await tellEach(services, pcId))) tellFarStopsAgain(services, pcId);
}

/** The PC did not confirm one. */
export function tellFarStopsAgain(
  services: Pick<Services, 'log' | 'db' | 'kv' | 'pcs' | 'devices'>,
  pcId: string,
): void {
  void tellAgain(services, pcId, () => tellEach(services, pcId));
}

async function tellEach(services: Pick<Services, 'log' | 'kv' | 'pcs' | 'devices'>, pcId: string): Promise<boolean> {
  const { kv, pcs, devices, log } = services;
  let areTold = true;
  const isOld = !knows(pcs.store.get(pcId), 'lateStops');
  for (const { key, value } of kv.list<FarStop>(namespace)) {
    if (!value) continue;
    const { to, ...stop } = value;
    if (stop.from || (to ?? pcs.agentElsewhere(stop.agentId)) !== pcId) continue;
    // An older one would stop whatever the agent is at there by now.
    const told = isOld ? { runId: stop.runId } : { ...stop, late: true };
    const tell = async () => {
      if (told.runId || !isOld) await devices.call(pcId, 'sync.live.cancel', told, { timeoutMs: answerMs });
      kv.delete(namespace, key);
      return true;
    };
    const isTold = await guardedAsync(log, 'a stop was not told', tell, { peer: pcId, agentId: stop.agentId });
    areTold &&= isTold === true;
  }
  return areTold;
}

/**
 * The person stops a turn here, and may close this PC before it has ended: whoever takes the agent over then has to know.
 */
export function tellHomes(services: FarStopsNeeds, runId: string): void {
  const { runs, wakes, chats } = services;
  const { agentId, conversationId: chatId, splitId } = runs.get(runId) ?? {};
  if (!agentId || !chatId || splitId) return;
  const own = wakes.list(agentId).filter(({ claimedAt }) => claimedAt !== undefined);
  const unread = unreadLines(services, agentId, chatId).flatMap((id) => chats.message(id) ?? []);
  const others = linesForOthers(services, agentId, chatId, own, unread);
  const lines = unread.filter((line) => !others.includes(line)).map(({ id }) => id);
  const stop = { agentId, chatId, runId, lines };
  tellOtherHomes(services, stop, (to) => keep(services, { ...stop, to }));
}

/** `kept`: what tells it to a PC that is away, unless it has heard by then. */
function tellOtherHomes(
  services: Pick<Services, 'log' | 'pcs' | 'agents' | 'devices'>,
  stop: FarStop & { again?: true },
  kept: (pcId: string) => () => void = () => () => {},
): void {
  const { devices, log, pcs } = services;
  for (const pcId of otherHomes(services, stop.agentId)) {
    if (!knows(pcs.store.get(pcId), 'lateStops')) continue;
    const forget = kept(pcId);
    const tell = async () => {
      await devices.call(pcId, 'sync.live.cancel', { ...stop, late: true }, { timeoutMs: answerMs });
      forget();
    };
    if (devices.isOnline(pcId)) void guardedAsync(log, 'a stop was not told', tell, { peer: pcId });
  }
}

/** Another PC has stopped its own agent. */
export function noteStopThere({ kv, clock }: Pick<Services, 'clock' | 'kv'>, stop: FarStop, from: string): void {
  for (const { key, value, updatedAt } of kv.list<FarStop>(namespace))
    if (value?.from && clock.now() - updatedAt > tookOverMs) kv.delete(namespace, key);
  kv.set(namespace, `${stop.agentId}/${newId('stop', clock.now())}`, { ...stop, from }, clock.now());
}

/** The agent goes on here, and its PC may never have heard of the stop. Before any turn of it. */
export function takeUpFarStops(services: FarStopsNeeds, agentId: string): void {
  const { kv, log, devices, clock } = services;
  for (const { key, value: stop, updatedAt } of kv.list<FarStop>(namespace, `${agentId}/`)) {
    const { chatId, lines = [], from, to } = stop ?? {};
    if (to) continue;
    const isSeen = from !== undefined && (devices.isOnline(from) || clock.now() - updatedAt > tookOverMs);
    const end = () => chatId && !isSeen && endStoppedLines(services, agentId, chatId, lines);
    guarded(log, 'a stop was not taken over', end, { agentId });
    kv.delete(namespace, key);
  }
}

/** The person has asked the agent to go on with it. */
export function takeBackStops(
  services: Pick<Services, 'log' | 'kv' | 'pcs' | 'agents' | 'devices'>,
  agentId: string,
  chatId: string,
): void {
  forgetFarStops(services, agentId, chatId);
  tellOtherHomes(services, { agentId, chatId, again: true });
}

export function forgetFarStops({ kv }: Pick<Services, 'kv'>, agentId: string, chatId: string): void {
  for (const { key, value } of kv.list<FarStop>(namespace, `${agentId}/`))
    if (value?.chatId === chatId) kv.delete(namespace, key);
}
