import { computed, effect } from '@preact/signals';
import { joinRequests } from '../../data/devices.ts';
import { notesToShare } from '../../data/notes-to-share.ts';
import { piles } from '../../data/piles.ts';
import { allTasksRead } from '../../data/tasks/task-store.ts';
import { askingChats, needsYou } from '../../foundation/page-signals.ts';
import { idsInSection, otherOnly, waitingCards } from './task-board.ts';

/** What can need the person, and how many rows and cards of it stand under "Needs you": `task-sections.tsx` shows each. */
const needs = {
  devices: () => joinRequests.value.length,
  piles: () => piles.items.value.length,
  cards: () => waitingCards.value.filter(({ later }) => !later).length,
  notes: () => Math.min(notesToShare.items.value.length, 1),
  chats: () => askingChats.value.length,
  tasks: () => idsInSection('needs').length,
};
export type Need = keyof typeof needs;

export const neededCount = computed(() => Object.values(needs).reduce((sum, countOf) => sum + countOf(), 0));

// The badge says the same number. While the list is filtered, it counts for itself.
effect(() => {
  needsYou.value = allTasksRead.value && !otherOnly.value ? neededCount.value : undefined;
});
