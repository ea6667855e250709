// A press counts for what the person saw when they pressed. Lists change by themselves, and a press on what has only
// just come under the pointer was meant for what lay there before.

import { closestTo, listen } from '../listen.ts';
import { hasJustMoved, watchRows } from './moved-rows.ts';

/** Nobody sees a control and decides to press it in less time. */
const readingMs = 350;
const doubleTapMs = 450;
const doubleTapPx = 30;
/** A resting hand moves the mouse by this much. */
const jitterPx = 3;

const controls =
  'a, button, input, label, select, summary, textarea, [role=button], [role=option], [role=radio], [role=tab]';

interface Point {
  x: number;
  y: number;
}

interface Press extends Point {
  at: number;
  control: Element | null;
  /** An element that is used again with other words is another control to the person. */
  words: string;
  mouse: boolean;
  /** Its control had only just come there. */
  unseen: boolean;
}

let mouse: Point | undefined;
let hovered: Element | null = null;
/** The control under the mouse that the person has seen there. It may be gone for a moment and come back. */
let seen: Element | null = null;
/** Where and when a control came under the resting mouse by itself. */
let arrival: (Point & { at: number }) | undefined;
/** When the person last scrolled or typed. They see what comes of it. */
let workedAt = -Infinity;

/** Where Enter went down last. */
let entered: EventTarget | null = null;

let press: Press | undefined;
/** The first of several presses in quick succession. */
let first: Press | undefined;

/**
 * One guard for the whole page. A key presses what has the focus, wherever that moves, so keys pass. An Enter that is held down
 * presses once: nobody has read yet what it opened.
 */
export function guardPresses(): void {
  const early = { capture: true, passive: true };
  for (const name of ['wheel', 'input'] as const)
    listen(window, name, ({ timeStamp }) => (workedAt = timeStamp), early);
  listen(window, 'pointerover', onOver, early);
  listen(window, 'pointermove', onMove, early);
  listen(window, 'pointerdown', onDown, early);
  listen(window, 'click', onClick, { capture: true });
  listen(window, 'keydown', onEnter, { capture: true });
  // On a button, a double click means no text, and would select what stands behind it.
  listen(
    window,
    'mousedown',
    (event) => event.detail > 1 && first?.control?.matches('button') && event.preventDefault(),
  );
  if (navigator.maxTouchPoints > 0) watchRows();
}

/** When the page has changed, the browser says what lies under the mouse now, though nobody moved it. */
function onOver(event: PointerEvent): void {
  const control = closestTo(event, controls);
  if (event.pointerType !== 'mouse' || control === hovered) return;
  const [point, at] = [pointOf(event), event.timeStamp];
  if (!arrival || at - arrival.at >= readingMs) seen = hovered;
  hovered = control;
  const rested = mouse !== undefined && distance(mouse, point) === 0;
  arrival = rested && at - workedAt >= readingMs && control !== seen ? { ...point, at } : undefined;
}

function onMove(event: PointerEvent): void {
  if (event.pointerType !== 'mouse') return;
  mouse = pointOf(event);
  if (arrival && distance(arrival, mouse) > jitterPx) arrival = undefined;
}

function onDown(event: PointerEvent): void {
  const control = closestTo(event, controls);
  const [at, byMouse] = [event.timeStamp, event.pointerType === 'mouse'];
  const unseen = byMouse ? at - (arrival?.at ?? -Infinity) < readingMs : hasJustMoved(control, readingMs);
  const last = press;
  press = { ...pointOf(event), at, control, words: wordsOf(control), mouse: byMouse, unseen };
  const follows = last && at - last.at < doubleTapMs && distance(last, press) <= doubleTapPx;
  if (!byMouse && !follows) first = press;
}

function onClick(event: MouseEvent): void {
  if (!press || !event.isTrusted || event.detail === 0) return;
  // What counts as a double click is a setting of the person's system.
  if (press.mouse && event.detail === 1) first = press;
  const isOther = first?.control !== press.control || first?.words !== press.words;
  if (!press.control || !(press.unseen || isOther)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

function onEnter(event: KeyboardEvent): void {
  if (event.key !== 'Enter') return;
  if (!event.repeat) entered = event.target;
  else if (event.target !== entered || closestTo(event, 'a, button, input')) {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
}

function wordsOf(control: Element | null): string {
  return control?.ariaLabel ?? control?.textContent ?? '';
}

function pointOf({ clientX: x, clientY: y }: MouseEvent): Point {
  return { x, y };
}

function distance(one: Point, other: Point): number {
  return Math.hypot(one.x - other.x, one.y - other.y);
}
