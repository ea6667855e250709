import type { Run } from '../../../../../common/records/run.ts';
import { capitalized } from '../../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { minuteMs, secondMs } from '../../../../../common/time/durations.ts';
import { elapsedLabel } from '../../../controls/time-texts.ts';
import type { Tone } from '../../../controls/tone.ts';
import { chatsById } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { tokenText } from '../../../data/splits/split-texts.ts';
import { modelFactsText } from '../model-facts.ts';

export const runStatuses: Record<Run['status'], { word: string; tone: Tone }> = {
  queued: { word: 'Queued', tone: 'default' },
  running: { word: 'Working', tone: 'ok' },
  done: { word: 'Done', tone: 'ok' },
  failed: { word: 'Failed', tone: 'error' },
  interrupted: { word: 'Stopped', tone: 'warn' },
  unknown: { word: 'Outcome unknown', tone: 'warn' },
};

/** By the reason of the wake. */
const runKinds: Record<string, string> = {
  answer: 'Answer',
  message: 'Message',
  manual: 'Started by hand',
  child: 'Report',
  task: 'Task',
  event: 'Event',
  schedule: 'Reminder',
  retry: 'Another try',
  review: 'Check-in',
  split: 'Split work',
  fold: 'Shortening its context',
};

export function runLabel({ trigger, conversationId, model }: Run): string {
  const chat = conversationId ? chatsById.get(conversationId) : undefined;
  return presentTexts([
    runKinds[trigger] ?? capitalized(trigger),
    chat && chatTitle(chat),
    modelFactsText({ model }),
  ]).join(' · ');
}

/** "8 s", "12 min", "1 h 5 min"; empty unless it has a start and an end. */
export function runDuration({ startedAt, endedAt }: Run): string {
  if (startedAt === undefined || endedAt === undefined) return '';
  const ms = endedAt - startedAt;
  return ms < minuteMs ? `${Math.max(1, Math.floor(ms / secondMs))} s` : elapsedLabel(startedAt, endedAt);
}

export function runEndText(run: Run): string {
  const { status, costUsd } = run;
  const cost = costUsd !== undefined && `$${costUsd.toFixed(costUsd < 1 ? 3 : 2)}`;
  return presentTexts([runStatuses[status].word, runDuration(run), tokenText(run), cost]).join(' · ');
}
