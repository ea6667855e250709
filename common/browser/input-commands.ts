import { clamp } from '../clamp.ts';
import { OstrelError } from '../errors.ts';
import type { Point } from '../pointer/timed-point.ts';
import type { KeyInput, LiveInput, MouseButton, MouseInput, PicturePoint } from './live-input.ts';

/** Where the newest picture of a tab lies on its page. */
export interface PictureGeometry {
  width: number;
  height: number;
  offsetTop: number;
  scale: number;
}

/** One command of the DevTools protocol. */
export interface InputCommand {
  method: 'Input.insertText' | 'Input.dispatchKeyEvent' | 'Input.dispatchMouseEvent';
  params: Record<string, unknown>;
}

const [alt, control, meta, shift] = [1, 2, 4, 8];
const buttonBits: Record<MouseButton, number> = { left: 1, right: 2, middle: 4 };
const keyCodes: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Shift: 16,
  Control: 17,
  Alt: 18,
  Pause: 19,
  CapsLock: 20,
  Escape: 27,
  ' ': 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
  Meta: 91,
  ContextMenu: 93,
};

/** From the metadata of a screencast's picture; nothing when it has no size. */
export function pictureGeometry(
  { deviceWidth = 0, deviceHeight = 0, offsetTop = 0, pageScaleFactor = 1 }: Partial<Record<string, number>>,
  zoom = 1,
): PictureGeometry | undefined {
  if (!(deviceWidth > 0 && deviceHeight > 0)) return undefined;
  const factor = zoom > 0 ? zoom : 1;
  return {
    width: deviceWidth / factor,
    height: deviceHeight / factor,
    offsetTop: clamp(offsetTop || 0, 0, deviceHeight) / factor,
    scale: pageScaleFactor > 0 ? pageScaleFactor : 1,
  };
}

/** What the page is told. Only a point needs the geometry. */
export function inputCommand(input: LiveInput, geometry: PictureGeometry | undefined): InputCommand {
  switch (input.kind) {
    case 'text':
      return { method: 'Input.insertText', params: { text: input.text } };
    case 'key':
      return { method: 'Input.dispatchKeyEvent', params: keyParams(input) };
    case 'wheel': {
      const { deltaX, deltaY, modifiers = 0 } = input;
      return mouseCommand({ type: 'mouseWheel', ...pagePoint(input, geometry), deltaX, deltaY, modifiers });
    }
    case 'mouse': {
      const press = withoutMiddle(input);
      return mouseCommand({ ...pagePoint(press, geometry), ...buttonParams(press), modifiers: press.modifiers ?? 0 });
    }
  }
}

function mouseCommand(params: Record<string, unknown>): InputCommand {
  return { method: 'Input.dispatchMouseEvent', params };
}

/** In a field, the middle button pastes what the person at the PC has marked. With Control, the left one opens links alike. */
function withoutMiddle(input: MouseInput): MouseInput {
  const { type, button, modifiers = 0 } = input;
  if (type === 'move' || button !== 'middle') return input;
  return { ...input, button: 'left', buttons: undefined, modifiers: modifiers | control };
}

function buttonParams({ type, button = 'left', buttons, clicks = 1 }: MouseInput): Record<string, unknown> {
  if (type === 'move') {
    const held = (['left', 'right', 'middle'] as const).find((name) => (buttons ?? 0) & buttonBits[name]);
    return { type: 'mouseMoved', button: held ?? 'none', buttons: buttons ?? 0 };
  }
  const down = type === 'down';
  return {
    type: down ? 'mousePressed' : 'mouseReleased',
    button,
    buttons: buttons ?? (down ? buttonBits[button] : 0),
    clickCount: clicks,
  };
}

function keyParams({ type, key, code, keyCode, modifiers = 0, repeat }: KeyInput): Record<string, unknown> {
  const number = keyCode || codeOfKey(key);
  // With a native code too, the browser itself would take shortcuts, and open or close windows in front of the person there.
  const codes = { key, code, windowsVirtualKeyCode: number };
  if (type === 'up') return { type: 'keyUp', ...codes, modifiers };
  const text = typedText(key, modifiers);
  const again = repeat ? { autoRepeat: true } : {};
  if (!text) return { type: 'rawKeyDown', ...codes, modifiers, ...again };
  // On many keyboards AltGr is Control and Alt together, and only says which character.
  const isAltGr = (modifiers & control) !== 0 && (modifiers & alt) !== 0;
  const sent = isAltGr ? modifiers & ~(control | alt) : modifiers;
  return { type: 'keyDown', ...codes, modifiers: sent, text, unmodifiedText: text, ...again };
}

function typedText(key: string, modifiers: number): string {
  if (modifiers & meta || (modifiers & control && !(modifiers & alt))) return '';
  return [...key].length === 1 ? key : key === 'Enter' ? '\r' : '';
}

/** The number that Windows gives a key, which pages read; 0 for one without. */
export function codeOfKey(key: string): number {
  const [, f] = /^F(\d{1,2})$/.exec(key) ?? [];
  if (f && Number(f) >= 1 && Number(f) <= 24) return 111 + Number(f);
  return /^[a-z\d]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : (keyCodes[key] ?? 0);
}

/** Whether a browser pastes for this key, by its number. */
export function pastes(keyCode: number, modifiers = 0): boolean {
  const isV = keyCode === codeOfKey('v') && (modifiers & (control | meta)) !== 0;
  return isV ? (modifiers & alt) === 0 : keyCode === codeOfKey('Insert') && (modifiers & shift) !== 0;
}

function pagePoint({ x, y, width, height }: PicturePoint, geometry: PictureGeometry | undefined): Point {
  if (!geometry) {
    throw new OstrelError('conflict', 'There is no picture of this tab yet. Wait a moment, then click again.');
  }
  const { offsetTop, scale } = geometry;
  const onPage = (part: number, size: number, offset: number) => {
    const place = clamp((clamp(part, 0, 1) * size - offset) / scale, 0, (size - offset) / scale);
    return Math.round(place * 100) / 100;
  };
  return { x: onPage(x / width, geometry.width, 0), y: onPage(y / height, geometry.height, offsetTop) };
}
