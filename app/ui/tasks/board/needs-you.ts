import { computed, effect } from '@preact/signals';
import { type Question, questionOf } from '../../../../common/tasks/cards/card-texts.ts';
import { joinRequests } from '../../data/devices.ts';
import { notesToShare } from '../../data/notes-to-share.ts';
import { piles } from '../../data/piles.ts';
import { allTasksRead } from '../../data/tasks/task-store.ts';
import { askingChats, needsYou } from '../../foundation/page-signals.ts';
import { isAskTodo } from '../task-rules.ts';
import { idsInSection, otherOnly, waitingCards } from './task-board.ts';
import { recordsOf } from './task-parts.ts';

interface NeedOfPerson {
  /** How many rows and cards of it stand there. */
  count(): number;
  /** What a screen reader says of those that come while the list is on screen. */
  heard: 'unsaid' | (() => Question[]);
}

/** What can stand under "Needs you": `task-sections.tsx` shows each. */
const needs = {
  devices: { count: () => joinRequests.value.length, heard: 'unsaid' },
  piles: { count: () => piles.items.value.length, heard: 'unsaid' },
  cards: {
    count: () => waitingCards.value.filter(({ later }) => !later).length,
    heard: () => waitingCards.value.map(({ askId, key, from, question }) => ({ id: askId ?? key, from, question })),
  },
  notes: { count: () => Math.min(notesToShare.items.value.length, 1), heard: 'unsaid' },
  chats: { count: () => askingChats.value.length, heard: 'unsaid' },
  tasks: {
    count: () => idsInSection('needs').length,
    heard: () => recordsOf(idsInSection('needs')).filter(isAskTodo).map(questionOf),
  },
} satisfies Record<string, NeedOfPerson>;
export type Need = keyof typeof needs;
const all: readonly NeedOfPerson[] = Object.values(needs);

export const neededCount = computed(() => all.reduce((sum, { count }) => sum + count(), 0));

export function questionsListed(): Question[] {
  return all.flatMap(({ heard }) => (heard === 'unsaid' ? [] : heard()));
}

// The badge says the same number. While the list is filtered, it counts for itself.
effect(() => {
  needsYou.value = allTasksRead.value && !otherOnly.value ? neededCount.value : undefined;
});
