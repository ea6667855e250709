import { externalSafeName } from '../../../common/chats/external-ids.ts';
import { humanId } from '../../../common/ids.ts';
import type { Services } from '../../services.ts';
import type { WokenBy } from '../../tasks/wakes/wake.ts';
import { belongToTurn, type Speakers } from '../../turns/input/speakers.ts';
import type { Turn } from '../../turns/run/turn.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import type { LineInCall } from '../words/call-line-text.ts';

export function isHeard({ who }: Pick<LineInCall, 'who'>): boolean {
  return who === 'person' || who === 'caller' || who === 'app';
}

/** Whoever spoke last is whose word the agents follow. What was said before is read along, and orders nothing. */
export function lastSpeaker(lines: readonly LineInCall[]): Speakers {
  const line = lines.findLast(isHeard);
  if (!line) return { person: false, colleagues: [] };
  const person = line.who === 'person';
  // Only the owner's words come without a name of their own, from the microphone or through the Audio Port.
  if (person && line.source !== undefined) return { person, colleagues: [] };
  return { person, colleagues: [line.personId ?? `ext:call:${externalSafeName(line.name, 'caller')}`] };
}

/** Somebody other than the owner spoke last. */
export function isOutsideOnLine(lines: readonly LineInCall[]): boolean {
  return lastSpeaker(lines).colleagues.length > 0;
}

export function wokenByCall(lines: readonly LineInCall[]): WokenBy[] {
  return wokenBySpeakers(lastSpeaker(lines));
}

export function wokenBySpeakers({ colleagues }: Speakers): WokenBy[] {
  return (colleagues.length > 0 ? colleagues : [humanId]).map((id) => ({ id }));
}

/** Whether a turn may learn of the call: one for colleagues only of calls in chats that they read. */
export function mayFollowCall(services: Services, { runId, work }: Turn, chatId: string): boolean {
  const view = colleagueView(services, runId);
  return !view || work.conversationId === chatId || view.readsFrom(chatId) !== undefined;
}

/** Whether their words may enter the running turn. */
export function mayEnterTurn(services: Services, turn: Turn, chatId: string, speakers: Speakers): boolean {
  return mayFollowCall(services, turn, chatId) && belongToTurn(services, turn.runId, speakers);
}
