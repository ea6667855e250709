import { effect } from '@preact/signals';
import { clamp } from '../../../common/clamp.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { nextDueAt } from '../data/tasks/attention.ts';
import { attentionClock, humanTodos } from '../data/tasks/task-store.ts';

/** Runs `tick` just after a moment, and at the latest in a day; gives the function that cancels it. */
function tickAfter(moment: number, tick: () => void): () => void {
  const timer = setTimeout(tick, clamp(moment - Date.now() + 25, 0, dayMs));
  return () => clearTimeout(timer);
}

export function armAttentionClock(): void {
  let cancel: (() => void) | undefined;
  const tick = () => {
    cancel?.();
    const now = Date.now();
    const due = nextDueAt(humanTodos.value, now);
    attentionClock.value = now;
    cancel = due === undefined ? undefined : tickAfter(due, tick);
  };
  effect(tick);
}
