import { expect, it } from 'vitest';
import type { CallRecord, LiveCallAgent } from '../../../../common/records/call.ts';
import { agentsIn, agentWorkLabel, listeningLine } from './call-agents.ts';
import { callElsewhere } from './call-members.ts';
import { phaseOf } from './call-phase.ts';
import {
  callListLine,
  callRowLine,
  callStateWhen,
  callSummaryText,
  callTitle,
  lastLineOf,
  summaryLines,
} from './call-record-texts.ts';
import { continueWord, stopBanner } from './call-stop.ts';
import { liveVoiceLine } from './engine-names.ts';
import { costLabel } from './voice-labels.ts';

const at = Date.UTC(2026, 2, 3, 10, 31);
const agent = (name: string, more: Partial<LiveCallAgent> = {}): LiveCallAgent => ({
  agentId: name.toLowerCase(),
  name,
  role: 'in',
  by: 'start',
  since: at,
  speaking: false,
  ...more,
});
const record = (more: Partial<CallRecord> = {}): CallRecord => ({
  id: 'call',
  participant: 'device:pc',
  name: 'PC',
  startedAt: at,
  lines: [],
  ...more,
});
const ring = { by: 'ava', why: '', until: at + 45_000 };

it('names the agents of a call, the lead first', () => {
  const agents = [agent('Ben'), agent('Ava', { since: at + 9 })];
  expect(agentsIn({ agents, lead: 'ava' }).map(({ name }) => name)).toEqual(['Ava', 'Ben']);
  const listening = ['Dan', 'Cleo', 'Ben', 'Ava'].map((name) => agent(name, { role: 'listening' }));
  expect(listeningLine({ agents: listening })).toBe('Listening: Ava, Ben +2');
  expect(agentWorkLabel(agent('Ava', { held: true }), 'running tests')).toBe('on hold (was: running tests)');
});

it('names who is in a call elsewhere, and of the person’s own the device', () => {
  const members = [{ kind: 'person', name: 'Dana', device: 'vm' } as const];
  const [theirs, own] = ([true, undefined] as const).map((others) => callElsewhere({ others, members, device: 'vm' }));
  expect([theirs, own]).toEqual(['Call with Dana', 'Call on vm']);
});

it('says what a stop holds and which word ends it', () => {
  const agents = [agent('Ava'), agent('Ben')];
  const stop = { at, by: 'word' as const, agents: ['ava', 'ben'], doing: {} };
  expect(stopBanner({ agents, stop }, continueWord(undefined, 'de-AT'))).toBe(
    'Stopped · Ava and Ben\'s work is on hold. Explain, then say "weiter" – or tap Continue.',
  );
  expect(stopBanner({ agents, stop: { ...stop, agents: [] } }, 'continue')).toContain('The voice is quiet.');
});

it('tells how a live voice failed and what it costs', () => {
  expect(liveVoiceLine('codex-live', 'talker')).toBe("ChatGPT Live didn't connect – using the free voice.");
  expect(liveVoiceLine('ended', 'talker')).toBe('The live voice ended – using the free voice.');
  const voice = { engine: 'gpt-live', model: 'm', transport: 'webrtc', mode: 'live', wordsSpoken: 3 } as const;
  expect(costLabel({ ...voice, paid: 'api', costUsd: 0.21 }, 62_000, 0.05)).toBe(
    'API key · ~$0.05/min · 1:02 so far ≈ $0.21',
  );
  expect([phaseOf('listening', undefined, true), phaseOf(undefined, 'on hold')]).toEqual(['speaking', 'held']);
});

it.each([
  [record({ endedAt: at + 62_000 }), 'Call ended', 'Call · 10:31 · 1:02'],
  [record({ ring }), 'Missed call', 'Call from Ava · 10:31 · missed'],
  [record({ ring: { ...ring, answeredAt: at + 9000 } }), 'Connection lost', 'Call from Ava · 10:31 · connection lost'],
])('shows what became of a call', (call, state, line) => {
  expect(callStateWhen(call, at + 99_000, true).state).toBe(state);
  expect(callRowLine(call, at + 99_000, 'Ava', true)).toBe(line);
});

it('keeps why somebody rang until they are answered, but not the words of the app', () => {
  const rung = (more: object) => record({ endedAt: at + 45_000, ring: { ...ring, why: 'The van is late', ...more } });
  const told = (call: CallRecord) => callSummaryText(call, at + 999_000);
  expect(told(rung({}))).toBe('The van is late');
  expect(told(rung({ declined: { at, name: 'PC' } }))).toBe('The van is late');
  expect(told(rung({ answeredAt: at }))).toBe('');
  expect(told(rung({ why: 'Call' }))).toBe('');
  expect(callListLine(rung({}), () => 'Ava', undefined, at)).toBe('Call from Ava · Today 10:31 · missed');
});

it('sums up a call from its record', () => {
  const from = 'agent:ben';
  const spoken = { at, from, name: 'Ben', text: `**Done**, ${'word '.repeat(60)}end`, messageId: 'm' };
  const call = record({ endedAt: at + 1000, lines: [spoken] });
  expect(callTitle(call, () => undefined)).toBe('Call with Ben');
  expect(callSummaryText(call, at + 2000)).toBe('Summarizing…');
  expect(callSummaryText({ ...call, lines: [] }, at + 2000)).toBe('');
  expect(callSummaryText(call, at + 99_000)).toMatch(/^Done, word .*…$/);
  expect(lastLineOf(spoken)?.text).toMatch(/^….*end$/);
  const summary = { in: ['Ava', 'Ben'], listened: ['Dan', 'Cleo', 'Eve'], stops: [at], verdicts: { Ava: 'orders' } };
  expect(summaryLines({ summary })).toEqual([
    'In: Ava and Ben · Listened: Cleo, Dan +1',
    'Stopped at 10:31',
    'Ava: orders',
  ]);
});
