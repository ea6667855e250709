import { computed, effect } from '@preact/signals';
import { joinRequests } from '../../data/devices.ts';
import { notesToShare } from '../../data/notes-to-share.ts';
import { piles } from '../../data/piles.ts';
import { allTasksRead } from '../../data/tasks/task-store.ts';
import { askingChats, needsYou } from '../../foundation/page-signals.ts';
import { idsInSection, otherOnly, waitingCards } from './task-board.ts';

/** How many rows and cards stand under "Needs you". */
export const neededCount = computed(
  () =>
    joinRequests.value.length +
    Math.min(notesToShare.items.value.length, 1) +
    piles.items.value.length +
    idsInSection('needs').length +
    waitingCards.value.filter(({ later }) => !later).length +
    askingChats.value.length,
);

// The badge says the same number. While the list is filtered, it counts for itself.
effect(() => {
  needsYou.value = allTasksRead.value && !otherOnly.value ? neededCount.value : undefined;
});
