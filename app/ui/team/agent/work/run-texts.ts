import type { Run } from '../../../../../common/records/run.ts';
import { dollars, runCostText } from '../../../../../common/records/run-cost.ts';
import { capitalized } from '../../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { spanLength } from '../../../controls/time-texts.ts';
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

export function runEndText(run: Run): string {
  const { status, costUsd, costBasis } = run;
  const cost = costBasis === 'unpriced' ? runCostText(run) : costUsd !== undefined && dollars(costUsd);
  return presentTexts([runStatuses[status].word, spanLength(run), tokenText(run), cost]).join(' · ');
}

/** Why the turn got its model: the router's notes, which are kept in its own short words. */
export function modelReason(notes: string): string {
  const plain = notes
    .replace(/(leading|executing) runs on the (\w+) tier's (first choice|best value)/, (_, part, tier, choice) => {
      const work = part === 'leading' ? 'leading others' : 'everyday work';
      return `${choice === 'first choice' ? 'the best' : 'the best value'} of the ${tier} models for ${work}`;
    })
    .replace(/ · not weighed\b/, '')
    .replace(/\beffort medium\b/, 'medium effort');
  return capitalized(plain);
}
