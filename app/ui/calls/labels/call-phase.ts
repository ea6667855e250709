// What goes on in a call now, and for how long.
import { humanId } from '../../../../common/ids.ts';
import type { CallCaption, LiveCallState } from '../../../../common/records/call.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import { durationText } from '../../../../common/time/durations.ts';
import { clockTime } from '../../../../common/time/format-time.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import type { LivePhase } from '../../voice/talk/talk-state.ts';
import { agentsIn } from './call-agents.ts';

export type CallPhase = keyof typeof phaseLabels;

export const phaseLabels = {
  connecting: 'Connecting…',
  listening: 'Listening',
  speaking: 'Speaking',
  working: 'Working…',
  held: 'On hold',
  waiting: 'Reply waiting',
  lost: 'Connection lost',
};

const phaseOfStatus: Record<string, CallPhase> = {
  listening: 'listening',
  speaking: 'speaking',
  'on hold': 'held',
  'reply waiting': 'waiting',
  transcribing: 'working',
  responding: 'working',
};

/** `livePhase` is that of a live voice of this window, `status` that of its free voice. */
export function phaseOf(livePhase: LivePhase | undefined, status: string | undefined, speakingNow = false): CallPhase {
  if (!livePhase) return phaseOfStatus[status ?? ''] ?? 'connecting';
  return speakingNow && livePhase !== 'connecting' ? 'speaking' : livePhase;
}

export function phaseLine(phase: CallPhase, since: number | undefined, now: number, amongPeople = false): string {
  const isOpen = phase !== 'connecting' && phase !== 'lost';
  const label = amongPeople && isOpen ? 'On call' : phaseLabels[phase];
  return since !== undefined && isOpen ? titledDuration(label, since, now) : label;
}

/** People among themselves: nobody listens to them but each other. */
export function peopleLine({ people }: Pick<LiveCallState, 'people'>): string {
  const names = people.flatMap(({ name, state }) => (state === 'ringing' ? name : []));
  return ringingLine(names) ?? 'On call';
}

export function ringingLine(names: readonly string[]): string | undefined {
  return names.length > 0 ? `Ringing ${listText(names)}…` : undefined;
}

/** "Leadership · 3:12" */
export function titledDuration(label: string, from: number, now: number): string {
  return `${label} · ${durationText(now - from)}`;
}

/** "3:12 Ava": who speaks, or else the first one; among people, the first of the others. */
export function callClock(state: Pick<LiveCallState, 'agents' | 'lead' | 'people' | 'startedAt'>, now: number): string {
  const agents = agentsIn(state);
  const other = state.people.find(({ id, state: is }) => id !== humanId && is !== 'left');
  const speaker = agents.find(({ speaking }) => speaking) ?? agents[0] ?? other;
  return `${durationText(now - state.startedAt)} ${speaker?.name ?? ''}`.trim();
}

export function shareLabel(kind: string, look?: { by: string; at: number }): { what: string; looked?: string } {
  const looked = look && `${look.by} looked · ${clockTime(look.at, pageTimeZone.value)}`;
  return { what: `Sharing your ${kind}`, looked };
}

export interface CaptionLine {
  key: string;
  name: string;
  side: 'person' | 'agent' | 'other';
  heard: string;
  /** What a voice did not get to say yet. */
  unheard: string;
  partial: boolean;
}

export function captionLines(captions: readonly CallCaption[], count = 3): CaptionLine[] {
  return captions.slice(-count).map(({ at, from, name, text, heardChars = text.length, partial = false }) => ({
    key: `${at}:${from}`,
    name,
    partial,
    side: from === 'person' ? 'person' : from.startsWith('voice:') ? 'agent' : 'other',
    heard: text.slice(0, heardChars),
    unheard: text.slice(heardChars),
  }));
}
