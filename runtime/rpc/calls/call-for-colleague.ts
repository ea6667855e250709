import type { ListedCall, LiveCallState } from '../../../common/records/call.ts';

/** Of the agents' work and the account that pays, which are the owner's, a colleague learns nothing. */
export function callForColleague(state: LiveCallState, from: number, view: (id: string) => string): LiveCallState {
  const { agents, people, caption, voice, stop } = state;
  return {
    ...state,
    agents: agents.map(({ doing, ...agent }) => agent),
    people: people.map((person) => ({ ...person, id: view(person.id) })),
    caption: caption.filter(({ at }) => at >= from),
    voice: voice && { ...voice, account: undefined, costUsd: undefined, planStatus: undefined },
    stop: stop && { ...stop, doing: {} },
  };
}

/** Rings are for the owner, and of a call in a chat that the colleague cannot open they learn nothing. */
export function callsForColleague(calls: readonly ListedCall[], reads: (chatId: string) => boolean): ListedCall[] {
  return calls
    .filter(({ state, conversationId }) => state === 'running' && reads(conversationId))
    .map(({ callId, rowId, conversationId, state }) => ({ callId, rowId, conversationId, state }));
}
