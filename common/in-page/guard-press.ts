import type { AgreedFacts, ElementFacts } from '../browser/element-facts.ts';

export interface PressGuard {
  refused: boolean;
  /** A press got through. */
  isPressed: boolean;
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
  const check = (event: Event) => {
    // What a script presses is the page's own doing.
    if (guard.isPressed || !event.isTrusted) return;
    guard.refused ||= !holds();
    guard.isPressed = !guard.refused;
    if (guard.isPressed) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const guard = {
    refused: !holds(),
    isPressed: false,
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
