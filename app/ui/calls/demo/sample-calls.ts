import { callKey } from '../../../../common/calls/call-ids.ts';
import type { RecentCall } from '../../../../common/methods/calls.ts';
import type { CallRole, LiveCallAgent, LiveCallState } from '../../../../common/records/call.ts';
import type { VoiceOffer } from '../../../../common/records/voice-offer.ts';
import { dayMs, hourMs, minuteMs, secondMs } from '../../../../common/time/durations.ts';

export type SampleCall = 'running' | 'stopped' | 'quiet' | 'api' | 'floor';

const idOf = (name: string) => `agent-${name.toLowerCase()}`;
const listeners = ['Cleo', 'Dan', 'Eve', 'Finn', 'Gwen', 'Hugo', 'Ines'];

export function sampleCall(variant: SampleCall, conversationId: string, now: number): LiveCallState {
  const state = runningCall(conversationId, now);
  const quiet = state.agents.map((agent) => ({ ...agent, speaking: false }));
  const withoutKnocks = state.agents.filter(({ role }) => role !== 'knocking');
  const ago = (seconds: number) => now - seconds * secondMs;
  const wish = (name: string, about: string, seconds: number) => ({
    agentId: idOf(name),
    why: 'bid' as const,
    about,
    at: ago(seconds),
    expiresAt: ago(seconds) + 20 * secondMs,
  });
  const variants: Record<SampleCall, Partial<LiveCallState>> = {
    running: {},
    stopped: {
      seq: 2,
      agents: quiet.map((agent) => (agent.working ? { ...agent, working: false, held: true } : agent)),
      stop: { at: ago(4), by: 'word', agents: [idOf('Ava')], doing: { [idOf('Ava')]: 'running tests' } },
      caption: [
        { at: ago(4), from: 'person', name: 'You', source: 'person-mic', text: 'Stop. Nein, stop.' },
        { at: ago(3), from: `voice:${idOf('Ava')}`, name: 'Ava', text: 'Gestoppt.' },
      ],
    },
    quiet: {
      seq: 3,
      agents: quiet.filter(({ role }) => role !== 'knocking'),
      voice: state.voice && { ...state.voice, mode: 'quiet' },
      gate: { pending: true },
    },
    api: {
      seq: 4,
      voice: {
        engine: 'gpt-live',
        model: 'gpt-live-1.1',
        transport: 'webrtc',
        account: 'OpenAI key',
        paid: 'api',
        mode: 'live',
        wordsSpoken: 98,
        costUsd: 0.21,
      },
    },
    floor: {
      seq: 5,
      agents: withoutKnocks,
      floor: {
        next: wish('Ben', 'Die Mail sagt der 22.', 2),
        queue: [wish('Cleo', 'Der Preis hat sich geändert', 1.5), wish('Dan', 'Server ist frei ab Montag', 1)],
        aiChain: 1,
      },
    },
  };
  return { ...state, ...variants[variant] };
}

function runningCall(conversationId: string, now: number): LiveCallState {
  const startedAt = now - 192 * secondMs;
  const agent = (name: string, role: CallRole, more: Partial<LiveCallAgent> = {}): LiveCallAgent => ({
    agentId: idOf(name),
    name,
    role,
    by: 'start',
    since: startedAt,
    speaking: false,
    ...more,
  });
  return {
    callId: 'demo-call',
    conversationId,
    scope: 'chat',
    state: 'running',
    startedAt,
    lead: idOf('Ava'),
    agents: [
      agent('Ava', 'in', { doing: 'running tests · 2m', working: true, speaking: true }),
      agent('Ben', 'in', { by: 'gate', why: "it's about Instagram", since: now - minuteMs }),
      ...listeners.map((name, at) => agent(name, 'listening', { since: startedAt + at })),
      agent('Noel', 'knocking', { by: `agent:${idOf('Noel')}`, why: 'I built that page', since: now - 8 * secondMs }),
    ],
    people: [],
    voice: {
      engine: 'codex-live',
      model: 'gpt-live-1.1-codex',
      transport: 'webrtc',
      account: 'ChatGPT plan',
      paid: 'plan',
      unofficial: true,
      mode: 'live',
      wordsSpoken: 312,
    },
    gate: { pending: false },
    caption: [
      { ...spoken(now, 9), text: 'Nimm den Server, nicht Linux.' },
      {
        at: now - 6 * secondMs,
        from: `voice:${idOf('Ava')}`,
        name: 'Ava',
        heardChars: 21,
        text: 'Okay, auf dem Server. Ich sag es Ben gleich.',
      },
      { ...spoken(now, 1), text: 'Und dann', partial: true },
    ],
    media: { leg: 'device', holder: callKey({ participant: 'device:pc' }), transport: 'webrtc' },
    seq: 1,
  };
}

const spoken = (now: number, seconds: number) => ({
  at: now - seconds * secondMs,
  from: 'person',
  name: 'You',
  source: 'person-mic',
});

/** Where the sample calls were. `itemId` is the row of one of them. */
export interface SamplePlaces {
  direct?: string;
  other?: string;
  itemId?: string;
}

export function sampleRecentCalls(
  chat: string,
  now: number,
  { direct = chat, other = chat, itemId = '' }: SamplePlaces,
): RecentCall[] {
  const call = (callId: string, conversationId: string, title: string, ago: number, seconds: number): RecentCall => ({
    callId,
    conversationId,
    title,
    startedAt: now - ago,
    endedAt: now - ago + seconds * secondMs,
    state: 'ended',
    agents: [title === 'Ben' ? 'Ben' : 'Ava'],
    itemId: '',
  });
  const missedAt = now - 25 * minuteMs;
  return [
    {
      ...call('r1', direct, 'Ava', now - missedAt, 0),
      state: 'missed',
      endedAt: undefined,
      ring: { why: 'The offer for the venue ends today', until: missedAt + 45 * secondMs },
    },
    {
      ...call('r2', chat, 'Leadership', 3 * hourMs, 262),
      agents: ['Ava', 'Ben'],
      outcome: 'Ava: moves the build to the server',
      itemId,
    },
    call('r3', other, 'Ben', dayMs + 2 * hourMs, 64),
    call('r4', chat, 'Leadership', 3 * dayMs, 48),
  ];
}

/** `limit`: why the plan's voice cannot run now. */
export function sampleEngines(limit?: string): VoiceOffer[] {
  return [
    {
      id: 'codex-live',
      model: 'gpt-live-1.1-codex',
      label: 'ChatGPT Live',
      paid: 'plan',
      unofficial: true,
      available: !limit,
      ...(limit && { why: limit }),
    },
    { id: 'gpt-live', model: 'gpt-live-1.1', label: 'GPT-Live', paid: 'api', perMinuteUsd: 0.06, available: true },
    { id: 'talker', model: '', label: 'Free voice', paid: 'free', available: true },
  ];
}
