// The phone's app draws the bars above and below the page, in the colours of what they touch.
import { nativePost } from '../foundation/link/native/native-port.ts';

let lastSent = '';

/** Sends them once the next frame is drawn, if they have changed or are `wanted` again. */
export function sendBarColours(wanted = false): void {
  requestAnimationFrame(() => {
    const colours = barColours();
    const key = `${colours.top}|${colours.bottom}`;
    if ((wanted || key !== lastSent) && nativePost({ t: 'colors', ...colours })) lastSent = key;
  });
}

function barColours(): { top: string; bottom: string } {
  const shell = document.querySelector('.mobile-shell');
  const at = (y: number) => document.elementFromPoint(innerWidth / 2, y);
  return {
    top: groundOf(shell?.querySelector('.frame-header') ?? at(1)),
    bottom: groundOf(shell?.querySelector('.tab-bar') ?? at(innerHeight - 1)),
  };
}

function groundOf(element: Element | null): string {
  for (let at = element; at; at = at.parentElement) {
    const colour = getComputedStyle(at).backgroundColor;
    if (!isClear(colour)) return colour;
  }
  const page = getComputedStyle(document.body).backgroundColor;
  return isClear(page) ? '#ffffff' : page;
}

function isClear(colour: string): boolean {
  return /^$|^transparent$|^rgba\(.*, 0\)$|\/ 0\)$/.test(colour);
}
