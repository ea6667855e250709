import {
  furthestWheel,
  type KeyInput,
  keyCode,
  longestInputText,
  type MouseButton,
  mouseButtons,
  type PicturePoint,
  type TextInput,
} from '../../../../common/browser/live-input.ts';
import { clamp } from '../../../../common/clamp.ts';
import type { Point } from '../../../../common/pointer/timed-point.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';

export interface Size {
  width: number;
  height: number;
}

export interface Box extends Size {
  left: number;
  top: number;
}

type HeldKeys = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>;

const wheelUnits = [1, 40, 800];
/** They belong to the app, or to a character that is still being put together. */
const unsentKeys = ['Escape', 'Unidentified', 'Process', 'Dead'];

/** The largest box of these proportions in the middle of another. */
export function fitRect(box: Box, { width, height }: Size): Box {
  if (width <= 0 || height <= 0) return box;
  const scale = Math.min(box.width / width, box.height / height);
  const [fitWidth, fitHeight] = [width * scale, height * scale];
  return {
    left: box.left + (box.width - fitWidth) / 2,
    top: box.top + (box.height - fitHeight) / 2,
    width: fitWidth,
    height: fitHeight,
  };
}

/** Nothing beside the picture, which is shown whole in its box. */
export function framePoint(at: Point, box: Box, size: Size): PicturePoint | undefined {
  const shown = fitRect(box, size);
  const { width, height } = size.width > 0 && size.height > 0 ? size : shown;
  const [across, down] = [(at.x - shown.left) / shown.width, (at.y - shown.top) / shown.height];
  if (!(across >= 0 && across <= 1 && down >= 0 && down <= 1)) return undefined;
  return { x: hundredths(across * width), y: hundredths(down * height), width, height };
}

export function hundredths(value: number): number {
  return Math.round(value * 100) / 100;
}

export function modifierBits({ altKey, ctrlKey, metaKey, shiftKey }: HeldKeys): number {
  return Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);
}

export function buttonName(button: number): MouseButton | undefined {
  return mouseButtons[button];
}

/** `mode` is the unit of a wheel event: pixels, lines or pages. */
export function wheelPixels(delta: number, mode = 0): number {
  return clamp(Math.round(delta * (wheelUnits[mode] ?? 1)), -furthestWheel, furthestWheel) || 0;
}

/** A long text goes in pieces, one after another. */
export function textInputs(text: string): TextInput[] {
  const inputs: TextInput[] = [];
  for (let rest = text.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, ''); rest; ) {
    const piece = firstChars(rest, longestInputText);
    inputs.push({ kind: 'text', text: piece });
    rest = rest.slice(piece.length);
  }
  return inputs;
}

export function keyInput(event: KeyboardEvent, type: 'down' | 'up'): KeyInput | undefined {
  const { key, code, keyCode: number, isComposing, repeat } = event;
  if (!key || key.length > 32 || isComposing || unsentKeys.includes(key) || isPaste(event)) return undefined;
  const modifiers = modifierBits(event);
  return {
    kind: 'key',
    type,
    key,
    code: keyCode.test(code) ? code : '',
    ...(modifiers !== 0 && { modifiers }),
    ...(Number.isInteger(number) && number >= 1 && number <= 255 && { keyCode: number }),
    ...(repeat && { repeat }),
  };
}

/** What it pastes comes as text. */
function isPaste({ key, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean {
  return (key.toLowerCase() === 'v' && (ctrlKey || metaKey) && !altKey) || (key === 'Insert' && shiftKey);
}
