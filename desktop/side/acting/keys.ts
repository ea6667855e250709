import { codeOfKey } from '../../../common/browser/input-commands.ts';
import { type JsonObject, ownValue } from '../../../common/json.ts';

interface Key {
  key: string;
  code: string;
  text?: string;
  location?: number;
}

/** Modifiers held, and the key that is pressed then. */
export interface KeyCombo {
  held: Key[];
  main: Key;
}

const modifierBits: JsonObject = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };
const shift = 8;
/** While one of these is held, a key types nothing. */
const commanding = 7;

const plainNames =
  `Enter Tab Escape Backspace Delete Insert ArrowUp ArrowDown ArrowLeft ArrowRight Home End PageUp PageDown
  F1 F2 F3 F4 F5 F6 F7 F8 F9 F10 F11 F12`.split(/\s+/);
const keys: Key[] = [
  ...plainNames.map((name) => ({ key: name, code: name, ...(name === 'Enter' && { text: '\r' }) })),
  { key: ' ', code: 'Space', text: ' ' },
  ...Object.keys(modifierBits).map((name) => ({ key: name, code: `${name}Left`, location: 1 })),
];

const aliases: JsonObject = {
  esc: 'Escape',
  return: 'Enter',
  ctrl: 'Control',
  cmd: 'Meta',
  command: 'Meta',
  win: 'Meta',
  super: 'Meta',
  option: 'Alt',
  up: 'ArrowUp',
  down: 'ArrowDown',
  left: 'ArrowLeft',
  right: 'ArrowRight',
  del: 'Delete',
  space: ' ',
  spacebar: ' ',
  pgup: 'PageUp',
  pgdn: 'PageDown',
  ins: 'Insert',
};

/** "Control+Shift+Tab", "Enter", "a", "+"; nothing for what names no keys. */
export function parseKeyCombo(given: string): KeyCombo | undefined {
  const text = given.trim();
  const parts = text === '+' ? ['+'] : text.endsWith('++') ? [...text.slice(0, -2).split('+'), '+'] : text.split('+');
  const last = parts.pop() ?? '';
  const held = new Set<Key>();
  for (const part of parts) {
    const key = namedKey(part);
    if (!key || !(key.key in modifierBits)) return undefined;
    held.add(key);
  }
  const main = [...last].length === 1 ? characterKey(last, maskOf([...held]) >= shift) : namedKey(last);
  return main && { held: [...held], main };
}

/** What `Input.dispatchKeyEvent` gets for pressing it and letting go. */
export function keyEvents({ held, main }: KeyCombo): JsonObject[] {
  const mask = maskOf(held);
  const typed = mask & commanding ? undefined : main.text;
  const down = typed ? { type: 'keyDown', text: typed, unmodifiedText: typed } : { type: 'rawKeyDown' };
  return [
    ...held.map((key, index) => eventOf(key, 'rawKeyDown', maskOf(held.slice(0, index + 1)))),
    { ...eventOf(main, 'rawKeyDown', mask), ...down },
    eventOf(main, 'keyUp', mask),
    ...held.map((key, index) => eventOf(key, 'keyUp', maskOf(held.slice(0, index)))).reverse(),
  ];
}

/** What the key answers when a page asks something in a window of its own. */
export function answerOfKey({ held, main }: KeyCombo): boolean | undefined {
  if (held.length > 0) return undefined;
  return main.key === 'Enter' ? true : main.key === 'Escape' ? false : undefined;
}

function maskOf(held: Key[]): number {
  return held.reduce((mask, { key }) => mask | Number(modifierBits[key]), 0);
}

function eventOf({ key, code, location }: Key, type: string, modifiers: number): JsonObject {
  // With a native code too, the browser itself would take shortcuts, and open or close windows in front of the person.
  return { type, key, code, windowsVirtualKeyCode: codeOfKey(key), modifiers, ...(location && { location }) };
}

function namedKey(name: string): Key | undefined {
  const lower = name.toLowerCase();
  const wanted = String(ownValue(aliases, lower) ?? lower).toLowerCase();
  return keys.find(({ key }) => key.toLowerCase() === wanted);
}

function characterKey(character: string, shifted: boolean): Key {
  const isLetter = /^[a-z]$/i.test(character);
  const key = isLetter && shifted ? character.toUpperCase() : character;
  const code = isLetter ? `Key${character.toUpperCase()}` : /^\d$/.test(character) ? `Digit${character}` : '';
  return { key, code, text: key };
}
