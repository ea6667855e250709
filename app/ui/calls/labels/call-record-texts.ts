// A call as its row in the chat, the calls page and the transcript tell of it.
import { callCostUsd } from '../../../../common/calls/call-cost.ts';
import { callStateAt, isCallOpen } from '../../../../common/calls/call-state.ts';
import { saidReason } from '../../../../common/calls/ring-reason.ts';
import { callRecordOf, isSaid } from '../../../../common/chats/call-lines.ts';
import type { CallLine, CallRecord, CallRing } from '../../../../common/records/call.ts';
import type { Message } from '../../../../common/records/message.ts';
import { lastChars } from '../../../../common/text/cut-text.ts';
import { plainSnippet } from '../../../../common/text/plain-text.ts';
import { listText, presentTexts } from '../../../../common/text/present-texts.ts';
import { durationText, minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { clockTime, timeOrDayTime } from '../../../../common/time/format-time.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { namesWithRest } from './call-agents.ts';
import { voiceLabel } from './voice-labels.ts';

type CallTimes = Pick<CallRecord, 'startedAt' | 'endedAt'> & {
  ring?: Pick<CallRing, 'until' | 'answeredAt' | 'declined'> & { why?: string };
};

const lineChars = 160;

const timeOf = (at: number) => clockTime(at, pageTimeZone.value);

export function answeredAt({ ring, startedAt }: CallTimes): number {
  return ring?.answeredAt ?? startedAt;
}

export function lastRunningCall(lines: readonly Pick<Message, 'kind' | 'meta'>[], now: number): CallRecord | undefined {
  return lines.map(callRecordOf).findLast((call) => call && callStateAt(call, now) === 'running');
}

/** The names of those whom it still rings for. */
export function rungIn(call: Pick<CallRecord, 'called'> | undefined, now: number): string[] {
  return call?.called?.flatMap(({ name, end, until }) => (end || until <= now ? [] : name)) ?? [];
}

export function lastLineOf(line?: CallLine) {
  const text = plainSnippet(line?.text, 10_000);
  if (!line || !text) return undefined;
  const side = line.from.startsWith('agent:') ? ('agent' as const) : ('person' as const);
  return { name: line.name, side, text: text.length > lineChars ? `…${lastChars(text, lineChars - 1)}` : text };
}

/** "Ava, Ben and 3 more" */
export function namesShort(names: readonly string[]): string {
  return names.length > 2 ? `${names.slice(0, 2).join(', ')} and ${names.length - 2} more` : listText(names);
}

/** `fallback` names a call in which no agent was. */
export function callTitle(
  { ring, agents = [], lines }: Pick<CallRecord, 'agents' | 'lines' | 'ring'>,
  nameOf: (agentId: string) => string | undefined,
  fallback?: string,
): string {
  if (ring) return `Call from ${nameOf(ring.by) ?? 'an agent'}`;
  const speakers = lines.flatMap(({ from, name }) => (from.startsWith('agent:') ? name : []));
  const names = new Set([...agents.flatMap((id) => nameOf(id) ?? []), ...speakers]);
  const title = namesShort([...names]) || fallback;
  return title ? `Call with ${title}` : 'Call';
}

/** "Call from Ava · 10:31 · missed". `lost`: there is no link to say what became of it. */
export function callRowLine(record: CallRecord, now: number, ringer?: string, lost = false): string {
  const state = callStateAt(record, now);
  const isOpen = isCallOpen(state);
  const spoken = durationText((record.endedAt ?? now) - answeredAt(record));
  const word = lost && isOpen ? 'connection lost' : state === 'ended' ? spoken : state;
  return [record.ring ? `Call from ${ringer ?? 'an agent'}` : 'Call', timeOf(record.startedAt), word].join(' · ');
}

/** "48s", "4:22" */
export function shortDuration(ms: number): string {
  return ms < minuteMs ? `${Math.max(0, Math.round(ms / secondMs))}s` : durationText(ms);
}

export function callStateWhen(record: CallTimes, now: number, lost = false): { state: string; when: string } {
  const at = timeOf(record.startedAt);
  const state = callStateAt(record, now);
  if (lost && isCallOpen(state)) return { state: 'Connection lost', when: at };
  if (state === 'ringing') return { state: 'Ringing…', when: at };
  if (state === 'missed') return { state: 'Missed call', when: at };
  if (state === 'declined') return { state: 'Declined call', when: at };
  const when = `${at} · ${durationText((record.endedAt ?? now) - answeredAt(record))}`;
  return { state: state === 'running' ? 'On call' : 'Call ended', when };
}

export function callStateLine(record: CallTimes, now: number, lost = false): string {
  const { state, when } = callStateWhen(record, now, lost);
  return `${state} · ${when}`;
}

/** What somebody rings for, or rang for in vain. */
export function ringReason(call: CallTimes, now: number): string | undefined {
  const state = callStateAt(call, now);
  return state === 'running' || state === 'ended' ? undefined : saidReason(call.ring?.why);
}

/** What a call that is over came to, or was to be about; its summary takes a moment. */
export function callSummaryText(record: CallRecord, now: number): string {
  if (callStateAt(record, now) !== 'ended') return ringReason(record, now) ?? '';
  if (record.summary?.text) return record.summary.text;
  const { endedAt = 0, lines, attendance } = record;
  // Of a call in which nothing was said, or which no agent heard, nobody writes one.
  if (now < endedAt + minuteMs && lines.some(isSaid) && attendance?.length !== 0) return 'Summarizing…';
  return plainSnippet(lines.find(({ from }) => from.startsWith('agent:'))?.text, lineChars);
}

export function callListLine(
  record: CallRecord,
  nameOf: (agentId: string) => string | undefined,
  fallback: string | undefined,
  now: number,
): string {
  const when = timeOrDayTime(record.startedAt, pageTimeZone.value, now);
  const day = when === timeOf(record.startedAt) ? `Today ${when}` : when;
  const state = callStateAt(record, now);
  const came = state === 'ended' ? shortDuration((record.endedAt ?? now) - answeredAt(record)) : state;
  return [callTitle(record, nameOf, fallback), day, came].join(' · ');
}

export function summaryLines(record: Pick<CallRecord, 'summary' | 'byPc'>): string[] {
  const { summary } = record;
  if (!summary) return [];
  const { engine, stops, verdicts = {} } = summary;
  const costUsd = callCostUsd(record);
  const listened = [...summary.listened].sort((a, b) => a.localeCompare(b));
  const people = presentTexts([
    summary.in.length > 0 && `In: ${listText(summary.in)}`,
    namesWithRest('Listened', listened, 2),
  ]);
  return presentTexts([
    people.join(' · '),
    engine && voiceLabel({ engine, mode: 'live' }) + (costUsd === undefined ? '' : ` · ≈ $${costUsd.toFixed(2)}`),
    stops.length > 0 && `Stopped at ${stops.map(timeOf).join(', ')}`,
    ...Object.entries(verdicts).map(([name, verdict]) => `${name}: ${verdict}`),
  ]);
}
