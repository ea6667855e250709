import type { Shortcuts } from '../../../desktop/platform/services.ts';
import type { Desk } from '../../../desktop/platform/x11/desk.ts';

const modifiers: Record<string, number> = { Shift: 1, Control: 4, Alt: 8 };

/** Holds keys as a program of the desktop would, so that a test can press them. */
export function playedShortcuts(desk: Desk): Shortcuts {
  let keycode = 0;
  let held: (() => void) | undefined;
  desk.onEvent(({ name, keycode: pressed }) => void (name === 'KeyPress' && pressed === keycode && held?.()));
  return {
    async register(keys, run) {
      const parts = keys.split('+');
      const symbol = parts.at(-1)?.toLowerCase().charCodeAt(0) ?? 0;
      const { first, last } = desk.keys;
      const map = await desk.ask<number[][]>('GetKeyboardMapping', first, last - first + 1);
      keycode = map.findIndex((symbols) => symbols.includes(symbol)) + first;
      const mask = parts.reduce((sum, part) => sum + (modifiers[part] ?? 0), 0);
      desk.do('GrabKey', desk.root, 0, mask, keycode, 1, 1);
      held = run;
      return true;
    },
    release() {
      desk.do('UngrabKey', desk.root, keycode, 0x8000);
      held = undefined;
    },
  };
}
