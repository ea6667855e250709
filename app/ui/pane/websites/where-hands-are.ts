// Where the person's hands are: in a field of this page, or in a website of the window.
import { effect } from '@preact/signals';
import { editableFields } from '../../controls/listen.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { frontSpace } from '../pane-space.ts';
import { shownTab, showTab } from '../tabs/tab-store.ts';
import { isHere, tellBrowser, websiteHasKeys, websiteOf } from './websites-here.ts';

/** Whoever rests for as long between two words is still writing. */
const pauseMs = 5000;

/** The field of this page that the person typed in last. */
let field: Element | undefined;
let typedAt = -Infinity;
let following = false;

export function followHands(): void {
  if (following) return;
  following = true;
  const note = ({ isTrusted, target }: Event) => {
    if (isTrusted && target instanceof Element && target.matches(editableFields))
      [field, typedAt] = [target, Date.now()];
  };
  addEventListener('keydown', note, true);
  effect(() => {
    if (websiteHasKeys.value && !document.hasFocus()) rest();
  });
}

/** What is typed while one website follows another, or has yet to come, presses and fills nothing here. */
function rest(): void {
  document.querySelector<HTMLElement>('.pane-body')?.focus({ preventScroll: true });
}

/** They are in a field of this page, so no website that comes into sight gets the keyboard. */
export function writesHere(): boolean {
  return document.activeElement?.matches(editableFields) === true;
}

/** They are writing in what the pane shows: what an agent shows them waits behind it. */
export function writesInPane(): boolean {
  const inWebsite = websiteOf(shownTab(frontSpace.peek()))?.typedAt ?? 0;
  const inField = field?.closest('.workspace-pane') ? typedAt : 0;
  return Date.now() - Math.max(inWebsite, inField) < pauseMs;
}

/** The person has opened this website, and goes on there with their keys, as in any browser. */
export function turnToWebsite(id: string): void {
  rest();
  void tellBrowser({ action: 'focus', id });
}

/** The person has opened the pane by its button, and goes on in there. */
export function turnToPane(): void {
  if (!isPcWindow || !document.activeElement?.closest('[data-cell="workspace"]')) return;
  const tab = shownTab(frontSpace.peek());
  if (isHere(tab)) turnToWebsite(tab.tab);
  else rest();
}

/** The person has chosen the tab. */
export function goToTab(id: string, space: string | undefined): void {
  showTab(id, space);
  const tab = shownTab(frontSpace.peek());
  if (tab?.id === id && isHere(tab)) turnToWebsite(tab.tab);
}
