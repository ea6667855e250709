// How much room the page has, and by what it is touched.
import { type ReadonlySignal, signal } from '@preact/signals';
import { phoneHostPort } from './hosts.ts';
import { clientKind, limitedApp } from './platform.ts';

/** The one-column layout of phones and narrow windows. Style sheets know it by the class "compact" of the root. */
export const compactLayout = signal(false);
export const coarsePointer = signal(false);
/**
 * How many of the sidebar, the view, the chat's details and the side pane have room beside each other: 490 px for the
 * view, and some 300 for each other one.
 */
export const columnsThatFit = signal(4);
export const pageVisible = signal(true);

/** While `recording`, the layout stays: another one builds the view anew, and would cut off who is speaking in it. */
export function watchCompactLayout(recording: ReadonlySignal<boolean> = signal(false)): void {
  const narrow = matchMedia('(max-width: 719px)');
  const coarse = matchMedia('(pointer: coarse)');
  const cramped = matchMedia('(max-width: 1179px)');
  const tight = matchMedia('(max-width: 1479px)');
  const update = () => {
    coarsePointer.value = coarse.matches;
    columnsThatFit.value = 4 - Number(tight.matches) - Number(cramped.matches);
    if (recording.peek()) return;
    compactLayout.value = narrow.matches || (clientKind === 'pwa' && coarse.matches);
    document.documentElement.classList.toggle('compact', compactLayout.value);
  };
  recording.subscribe(update);
  for (const query of [narrow, coarse, cramped, tight]) query.addEventListener('change', update);
}

export function watchPageVisible(): void {
  const update = () => (pageVisible.value = !document.hidden);
  update();
  document.addEventListener('visibilitychange', update);
}

export function onPhone(): boolean {
  return limitedApp || phoneHostPort !== undefined || (clientKind === 'pwa' && coarsePointer.value);
}
