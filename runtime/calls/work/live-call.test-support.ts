import type { CallRecord, LiveCallAgent, LiveCallState } from '../../../common/records/call.ts';
import type { SpeechSource } from '../../visibility/whose-voice.ts';
import { wordsOfStranger } from '../../visibility/whose-voice.ts';
import { ownersWords, wordsFor } from '../../visibility/whose-words.ts';
import { stoppedIn } from '../hub/open-state.ts';
import type { LineInCall } from '../words/call-line-text.ts';
import type { CallAtWork, LiveCalls } from './call-at-work.ts';

type Agents = Pick<LiveCallAgent, 'agentId' | 'name'>[];

/** A running call with these agents in it, the first of them leading. */
export function openState(conversationId: string, agents: Agents): LiveCallState {
  return {
    callId: 'call_1',
    conversationId,
    scope: 'chat',
    state: 'running',
    startedAt: 0,
    seq: 0,
    lead: agents[0]?.agentId ?? '',
    agents: agents.map((agent) => ({ ...agent, role: 'in', by: 'start', since: 0, speaking: false })),
    people: [],
    caption: [],
    media: { leg: 'device', holder: '', transport: 'socket' },
  };
}

/** One call, and the hub that holds it. */
export function heldCall(conversationId: string, agents: Agents) {
  const lines: LineInCall[] = [];
  const rules: string[] = [];
  const seats = new Map<string, SpeechSource>([['', 'person-mic']]);
  let isLive = true;
  let record: CallRecord = { id: 'call_1', participant: 'device:pc', name: 'PC', startedAt: 0, lines: [] };
  let state = openState(conversationId, agents);
  const call: CallAtWork = {
    id: 'call_1',
    get state() {
      return { ...state, ...stoppedIn(record, state) };
    },
    get record() {
      return record;
    },
    lines,
    seats,
    strangers: new Set(),
    voices: new Map([['', { redirect: (text: string) => void rules.push(text) }]]),
    answers: () => [],
    agent: (agentId) => call.state.agents.find((agent) => agent.agentId === agentId),
    withRole: (role) => call.state.agents.filter((agent) => agent.role === role),
    write: (change) => void (record = change(record)),
  };
  const calls: LiveCalls = {
    get: () => (isLive ? call : undefined),
    has: () => isLive,
    ofAgent: (agentId) => (isLive && call.agent(agentId) ? [call] : []),
    setRole: (_, { agentId, role }) =>
      void (state = {
        ...state,
        agents: state.agents.map((one) => (one.agentId === agentId ? { ...one, role } : one)),
      }),
    silence: () => {},
  };
  return {
    call,
    calls,
    seats,
    /** What the main voice was told to go by. */
    rules,
    heard(text: string, more: Partial<LineInCall> = {}) {
      const line = { seq: lines.length, at: 0, who: 'person', name: '', source: 'person-mic', text, ...more } as const;
      const whose = line.personId
        ? wordsFor([line.personId])
        : line.who === 'person'
          ? ownersWords
          : wordsOfStranger(line.name);
      lines.push({ whose, ...line });
    },
    end: () => (isLive = false),
  };
}
