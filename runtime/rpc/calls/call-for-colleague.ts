import type { EachField } from '../../../common/columns.ts';
import type { CallVoice, ListedCall, LiveCallState } from '../../../common/records/call.ts';

/** Of the agents' work and the account that pays, which are the owner's, a colleague learns nothing. */
export function callForColleague(state: LiveCallState, from: number, view: (id: string) => string): LiveCallState {
  const { callId, conversationId, scope, startedAt, lead, agents, people, caption, media, voice, ...rest } = state;
  const { gate, floor, shares, silencedAt, stop, seq } = rest;
  return {
    callId,
    conversationId,
    scope,
    state: state.state,
    startedAt,
    lead,
    agents: agents.map(({ doing, ...agent }) => agent),
    people: people.map((person) => ({ ...person, id: view(person.id) })),
    caption: caption.filter(({ at }) => at >= from),
    media,
    voice: voice && voiceForColleague(voice),
    gate,
    floor,
    shares,
    silencedAt,
    stop: stop && { ...stop, doing: {} },
    seq,
  } satisfies EachField<LiveCallState>;
}

function voiceForColleague({ engine, model, transport, mode, wordsSpoken, paid, unofficial }: CallVoice): CallVoice {
  const untold = { account: undefined, costUsd: undefined, planStatus: undefined };
  return { engine, model, transport, mode, wordsSpoken, paid, unofficial, ...untold } satisfies EachField<CallVoice>;
}

/** Rings are for the owner, and of a call in a chat that the colleague cannot open they learn nothing. */
export function callsForColleague(calls: readonly ListedCall[], reads: (chatId: string) => boolean): ListedCall[] {
  return calls
    .filter(({ state, conversationId }) => state === 'running' && reads(conversationId))
    .map(({ callId, rowId, conversationId, state }) => ({ callId, rowId, conversationId, state }));
}
