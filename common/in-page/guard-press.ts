import type { AgreedFacts, ElementFacts } from '../browser/element-facts.ts';

export interface PressGuard {
  refused: boolean;
  /** Lets everything through again, and says whether a press was refused. */
  end(): boolean;
}

/**
 * Swallows a press unless the page says what was agreed to at the very moment at which it begins. Before that, the driver
 * may have waited long for a button to come free.
 */
export function guardPress(read: () => ElementFacts | null, agreed: AgreedFacts): PressGuard {
  const holds = () => {
    const found: AgreedFacts = read() ?? {};
    return Object.entries(agreed).every(
      ([fact, value]) => JSON.stringify(found[fact as keyof AgreedFacts]) === JSON.stringify(value),
    );
  };
  const presses = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick', 'auxclick', 'contextmenu'];
  const events = [...presses, 'keydown', 'keypress', 'keyup', 'beforeinput'];
  // A text that is being written may have a frame of its own.
  const frames = [...document.querySelectorAll('iframe')].filter((frame) => frame.contentDocument);
  const windows = [window, ...frames.flatMap(({ contentWindow }) => contentWindow ?? [])];
  let isOpen = false;
  const check = (event: Event) => {
    // What a script presses is the page's own doing.
    if (isOpen || !event.isTrusted) return;
    guard.refused ||= !holds();
    isOpen = !guard.refused;
    if (isOpen) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const guard = {
    refused: !holds(),
    end() {
      for (const one of windows) for (const name of events) one.removeEventListener(name, check, true);
      return guard.refused;
    },
  };
  for (const one of windows) {
    for (const name of events) one.addEventListener(name, check, { capture: true, passive: false });
  }
  return guard;
}
