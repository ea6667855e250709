import { signal } from '@preact/signals';
import { today } from '../../data/page-clock.ts';
import { navigate, route } from '../../foundation/routes/router.ts';

/** The page in the main pane, or in a tab of the side pane. */
export type Scope = 'main' | 'pane';

function dateState() {
  return {
    /** The strip's first day, once it was turned; else it stands around the chosen date. */
    stripStart: signal<string | undefined>(undefined),
    narrowView: signal<'list' | 'calendar'>('list'),
    wideSpan: signal<'day' | 'week'>('day'),
  };
}

export const dateStates = { main: dateState(), pane: dateState() };

const paneDate = signal<string | undefined>(undefined);

export function chosenDate(scope: Scope): string {
  const date = scope === 'pane' ? paneDate.value : route.value.view === 'tasks' && route.value.date;
  return date || today.value;
}

/** Today is no choice: the page then moves on at midnight. */
export function chooseDate(scope: Scope, chosen: string): void {
  const date = chosen === today.peek() ? undefined : chosen;
  const shown = route.peek();
  if (scope === 'pane') paneDate.value = date;
  else navigate({ view: 'tasks', date, owner: shown.view === 'tasks' ? shown.owner : undefined }, { replace: true });
}

/** Also brings the date into the strip. */
export function jumpToDate(scope: Scope, date = today.peek()): void {
  dateStates[scope].stripStart.value = undefined;
  chooseDate(scope, date);
}
