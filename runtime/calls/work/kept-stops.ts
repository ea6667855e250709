import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { callWakeKey } from './call-at-work.ts';

const stopsKey = ['calls', 'stops'] as const;
export const endedWhileStopped = 'The call ended: the work stays stopped – Continue in the chat.';

interface CallStop {
  callId: string;
  conversationId: string;
  agentIds: string[];
}

/** Agents are held only as long as the runtime runs: the next one has to know what the person had stopped. */
export function keepStops({ kv, clock }: Pick<Services, 'kv' | 'clock'>, stops: readonly CallStop[]): void {
  if (stops.length > 0) kv.set(...stopsKey, stops, clock.now());
  else kv.delete(...stopsKey);
}

/** At start-up: what waited for the end of a stop does not begin. */
export function endKeptStops(services: Services): void {
  for (const stop of services.kv.get<CallStop[]>(...stopsKey) ?? []) leaveStopped(services, stop, endedWhileStopped);
  keepStops(services, []);
}

/** The work stays stopped until somebody continues it in the chat. */
export function leaveStopped(
  { wakes, chats, log }: Services,
  { callId, conversationId, agentIds }: CallStop,
  text: string,
): void {
  for (const agentId of agentIds) wakes.cancelKey(agentId, callWakeKey(callId));
  guarded(log, 'call stop line not posted', () => chats.status(conversationId, { type: 'note', text }));
}
