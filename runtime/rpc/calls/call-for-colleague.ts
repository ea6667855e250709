import type {
  CallVoice,
  ListedCall,
  LiveCallAgent,
  LiveCallPerson,
  LiveCallState,
} from '../../../common/records/call.ts';
import { type ChatAccess, readsTime } from '../../visibility/chat-access.ts';
import { inForm, toAll, toldTo, toNone } from '../../visibility/told.ts';

const callTells = {
  callId: toAll,
  conversationId: toAll,
  scope: toAll,
  state: toAll,
  startedAt: toAll,
  lead: toAll,
  agents: inForm,
  people: inForm,
  caption: inForm,
  media: toAll,
  voice: inForm,
  gate: toAll,
  floor: toAll,
  shares: toAll,
  silencedAt: toAll,
  stop: inForm,
  seq: toAll,
} as const satisfies Record<keyof LiveCallState, object>;

const agentTells = {
  agentId: toAll,
  name: toAll,
  role: toAll,
  by: toAll,
  since: toAll,
  why: toAll,
  speaking: toAll,
  held: toAll,
  doing: toNone,
  working: toAll,
} as const satisfies Record<keyof LiveCallAgent, object>;

const personTells = {
  id: inForm,
  name: toAll,
  state: toAll,
  devices: toAll,
} as const satisfies Record<keyof LiveCallPerson, object>;

const voiceTells = {
  engine: toAll,
  model: toAll,
  transport: toAll,
  account: toNone,
  mode: toAll,
  wordsSpoken: toAll,
  costUsd: toNone,
  planStatus: toNone,
  paid: toAll,
  unofficial: toAll,
} as const satisfies Record<keyof CallVoice, object>;

/** Of the agents' work and the account that pays, which are the owner's, a colleague learns nothing. */
export function callForColleague(
  state: LiveCallState,
  access: ChatAccess,
  view: (id: string) => string,
): LiveCallState {
  const { agents, people, caption, voice, stop } = state;
  return toldTo('colleague', state, callTells, {
    agents: agents.map((agent) => toldTo('colleague', agent, agentTells, {})),
    people: people.map((person) => toldTo('colleague', person, personTells, { id: view(person.id) })),
    caption: caption.filter(({ at }) => readsTime(access, at)),
    voice: voice && toldTo('colleague', voice, voiceTells, {}),
    stop: stop && { at: stop.at, by: stop.by, agents: stop.agents, doing: {} },
  });
}

/** Rings are for the owner, and of a call in a chat that the colleague cannot open they learn nothing. */
export function callsForColleague(calls: readonly ListedCall[], reads: (chatId: string) => boolean): ListedCall[] {
  return calls
    .filter(({ state, conversationId }) => state === 'running' && reads(conversationId))
    .map(({ callId, rowId, conversationId, state }) => ({ callId, rowId, conversationId, state }));
}
