import { attempt } from '../../../common/attempt.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';

// Codes of Windows' virtual keys, on every system; punctuation as on the US layout.
const [shift, ctrl, alt, win, del] = [16, 17, 18, 91, 46];
const modifiers = [shift, ctrl, alt, win];
const [esc, f2] = [27, 113];

const named: Record<string, number> = {
  backspace: 8,
  tab: 9,
  enter: 13,
  return: 13,
  shift,
  ctrl,
  control: ctrl,
  alt,
  pause: 19,
  capslock: 20,
  esc,
  escape: esc,
  space: 32,
  pageup: 33,
  pagedown: 34,
  end: 35,
  home: 36,
  left: 37,
  up: 38,
  right: 39,
  down: 40,
  printscreen: 44,
  insert: 45,
  delete: del,
  del,
  win,
  meta: win,
  cmd: win,
  menu: 93,
  apps: 93,
  multiply: 106,
  add: 107,
  subtract: 109,
  decimal: 110,
  divide: 111,
  numlock: 144,
  scrolllock: 145,
  volumemute: 173,
  volumedown: 174,
  volumeup: 175,
  medianext: 176,
  mediaprev: 177,
  mediastop: 178,
  mediaplay: 179,
  semicolon: 186,
  plus: 187,
  equal: 187,
  comma: 188,
  minus: 189,
  period: 190,
  slash: 191,
  backquote: 192,
  bracketleft: 219,
  backslash: 220,
  bracketright: 221,
  quote: 222,
};

const signs: Record<string, number> = {
  ';': 186,
  '=': 187,
  ',': 188,
  '-': 189,
  '.': 190,
  '/': 191,
  '`': 192,
  '[': 219,
  '\\': 220,
  ']': 221,
  "'": 222,
};

const reserved: [keys: number[], why: string][] = [
  [
    [ctrl, alt, del],
    'Ctrl+Alt+Delete counts only from a real keyboard; on the lock screen I click it or press space to reach the password field.',
  ],
  [[win, 76], 'Win+L locks the computer; I keep the screen unlocked.'],
];

/** "ctrl+s" as codes, modifiers first. Refuses what agents never press. */
export function parseKeys(text: string): number[] {
  const keys = text.trim();
  if (!keys) throwBadRequest('Name a key, e.g. "enter" or "ctrl+s".');
  const parts = (keys === '+' ? ['plus'] : keys.replace(/\+\+$/, '+plus').split('+')).map((part) => part.trim());
  const names = parts.filter(Boolean);
  if (names.length < 1 || names.length > 4) throwBadRequest(`Invalid key combination "${text}".`);
  const codes = new Set(names.map((name) => keyCode(name) ?? refuseUnknown(name)));
  const held = [...codes].filter((code) => modifiers.includes(code));
  const main = [...codes].filter((code) => !modifiers.includes(code));
  if (main.length > 1) throwBadRequest(`Press one main key at a time ("${text}" has ${main.length}).`);
  const why = reserved.find(([combination]) => combination.every((code) => codes.has(code)))?.[1];
  if (why) throw new OstrelError('forbidden', why);
  return [...held, ...main];
}

/** Whether the desktop takes these keys, whatever program is in front: they open its menus, and fields for commands. */
export function isForDesktop(text: string): boolean {
  const codes = attempt(() => parseKeys(text)) ?? [];
  const has = (...keys: number[]) => keys.every((key) => codes.includes(key));
  return has(win) || has(ctrl, alt) || has(alt, f2) || has(ctrl, esc);
}

function keyCode(name: string): number | undefined {
  if (/^[a-z\d]$/i.test(name)) return name.toUpperCase().charCodeAt(0);
  if (name.length === 1) return signs[name];
  const key = name.toLowerCase();
  const [, kind, digits] = /^(f|numpad)([1-9]?\d)$/.exec(key) ?? [];
  const number = Number(digits);
  if (kind === 'f') return number >= 1 && number <= 24 ? 111 + number : undefined;
  if (kind) return number <= 9 ? 96 + number : undefined;
  return Object.hasOwn(named, key) ? named[key] : undefined;
}

function refuseUnknown(name: string): never {
  return throwBadRequest(
    `Unknown key "${name}". Use names like enter, tab, esc, ctrl, shift, alt, win, f5, a, 1, left.`,
  );
}
