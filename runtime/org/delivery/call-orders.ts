import { asText } from '../../../common/json.ts';
import type { LiveCallState } from '../../../common/records/call.ts';
import { inQuotes } from '../../../common/text/in-quotes.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { callOfWake } from './wake-keys.ts';

// Two PCs that lost each other may both give an agent what was asked for in a call. The agent does it once: it knows the
// lines in which that was asked for, on whichever PC it works.

const linesKept = 300;
const lineChars = 200;

/** Where it is kept of which lines an agent has seen to what was asked in them. */
export function ordersMark(agentId: string): readonly [ns: string, key: string] {
  return ['calls.orders', agentId];
}

/** Of two PCs that lost each other, each knows what was done there. */
export function joinedOrders(one: unknown, other: unknown): string[] {
  return [...new Set([one, other].flat().map(asText).filter(Boolean))].slice(-linesKept);
}

/** The agent has done it, or will not: these wakes are over. */
export function endOrders(
  { kv, clock }: Pick<Services, 'kv' | 'clock'>,
  agentId: string,
  wakes: readonly Pick<Wake, 'coalesceKey'>[],
): void {
  const lines = wakes.flatMap(({ coalesceKey }) => callOfWake(coalesceKey)?.lines ?? []);
  if (lines.length === 0) return;
  kv.set(...ordersMark(agentId), joinedOrders(kv.get(...ordersMark(agentId)), lines), clock.now());
}

/** All that it asks for is over. */
export function isOrderOver(services: Pick<Services, 'kv'>, wake: Pick<Wake, 'agentId' | 'coalesceKey'>): boolean {
  const { lines = [] } = callOfWake(wake.coalesceKey) ?? {};
  return lines.length > 0 && linesOver(services, wake).length === lines.length;
}

/** What the agent has seen to of it, for its next turn. */
export function orderOverText(services: Services, wake: Pick<Wake, 'agentId' | 'coalesceKey'>): string {
  const texts = linesOver(services, wake).flatMap((id) => services.chats.message(id)?.body ?? []);
  if (texts.length === 0) return '';
  return `I have seen to this of it already: ${texts.map((text) => inQuotes(services.secrets.redact(text), lineChars)).join(' ')}.`;
}

/** What the call gave the agent to do, and no turn has begun. */
export function waitingOrders({ wakes }: Pick<Services, 'wakes'>, agentId: string, callId: string): Wake[] {
  return wakes.waiting([agentId]).filter(({ coalesceKey }) => callOfWake(coalesceKey)?.id === callId);
}

/** The same, also on another PC where it failed and is tried again. */
export function isOrderWaiting(
  services: Pick<Services, 'wakes' | 'pcs' | 'runs'>,
  agentId: string,
  { callId, conversationId, startedAt }: Pick<LiveCallState, 'callId' | 'conversationId' | 'startedAt'>,
): boolean {
  if (waitingOrders(services, agentId, callId).length > 0) return true;
  const [last] = services.pcs.agentElsewhere(agentId) === undefined ? [] : services.runs.listTopLevel(agentId, 1);
  const isHere = last?.conversationId === conversationId && (last.startedAt ?? 0) >= startedAt;
  return isHere && last.status === 'failed';
}

/** The work stays stopped: what the call had given the agent does not begin any more, also when another PC gives it too. */
export function dropOrders(services: Pick<Services, 'wakes' | 'kv' | 'clock'>, agentId: string, callId: string): void {
  const wakes = waitingOrders(services, agentId, callId);
  endOrders(services, agentId, wakes);
  services.wakes.done(wakes.map(({ id }) => id));
}

function linesOver(
  { kv }: Pick<Services, 'kv'>,
  { agentId, coalesceKey }: Pick<Wake, 'agentId' | 'coalesceKey'>,
): string[] {
  const { lines = [] } = callOfWake(coalesceKey) ?? {};
  const over = lines.length > 0 ? (kv.get<string[]>(...ordersMark(agentId)) ?? []) : [];
  return lines.filter((id) => over.includes(id));
}
