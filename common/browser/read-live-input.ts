import { OstrelError } from '../errors.ts';
import { isPlainObject, type JsonObject } from '../json.ts';
import { codeOfKey, pastes } from './input-commands.ts';
import {
  furthestWheel,
  type KeyInput,
  keyCode,
  type LiveInput,
  longestInputText,
  type MouseInput,
  mouseButtons,
  type PicturePoint,
  type TextInput,
  type WheelInput,
} from './live-input.ts';

const largestPicture = 100_000;
const sentText = new RegExp(`^[^\\u0000-\\u0008\\u000b\\u000c\\u000e-\\u001f\\u007f]{1,${longestInputText}}$`);

/** An input record from outside, with nothing in it but what it may hold. */
export function readLiveInput(given: unknown): LiveInput {
  if (!isPlainObject(given)) refuse('input');
  switch (given.kind) {
    case 'mouse':
      return readMouse(given);
    case 'wheel':
      return readWheel(given);
    case 'key':
      return readKey(given);
    case 'text':
      return readText(given);
    default:
      return refuse('kind');
  }
}

function readMouse(given: JsonObject): MouseInput {
  return {
    kind: 'mouse',
    type: oneOf(given, 'type', ['down', 'up', 'move']),
    ...readPoint(given),
    ...maybe(given, 'button', () => oneOf(given, 'button', mouseButtons)),
    ...maybe(given, 'buttons', () => whole(given, 'buttons', 0, 7)),
    ...maybe(given, 'clicks', () => whole(given, 'clicks', 1, 3)),
    ...readModifiers(given),
  };
}

function readWheel(given: JsonObject): WheelInput {
  const delta = (name: string) => number(given, name, -furthestWheel, furthestWheel, 0);
  return {
    kind: 'wheel',
    ...readPoint(given),
    deltaX: delta('deltaX'),
    deltaY: delta('deltaY'),
    ...readModifiers(given),
  };
}

function readKey(given: JsonObject): KeyInput {
  const input: KeyInput = {
    kind: 'key',
    type: oneOf(given, 'type', ['down', 'up']),
    key: matching(given, 'key', /^[^\u0000-\u001f\u007f]{1,32}$/),
    code: matching(given, 'code', keyCode, ''),
    ...maybe(given, 'keyCode', () => whole(given, 'keyCode', 0, 255)),
    ...maybe(given, 'repeat', () => (typeof given.repeat === 'boolean' ? given.repeat : refuse('repeat'))),
    ...readModifiers(given),
  };
  // What somebody pastes comes as text. The clipboard of this PC is for whoever sits at it.
  return pastes(input.keyCode || codeOfKey(input.key), input.modifiers) ? refuse('key') : input;
}

function readText(given: JsonObject): TextInput {
  return { kind: 'text', text: matching(given, 'text', sentText) };
}

/** The size bounds the point, so it is read first. */
function readPoint(given: JsonObject): PicturePoint {
  const size = (name: string) => number(given, name, Number.MIN_VALUE, largestPicture);
  const [width, height] = [size('width'), size('height')];
  return { x: number(given, 'x', 0, width), y: number(given, 'y', 0, height), width, height };
}

function readModifiers(given: JsonObject): { modifiers?: number } {
  return maybe(given, 'modifiers', () => whole(given, 'modifiers', 0, 15));
}

function maybe<Name extends string, Value>(
  given: JsonObject,
  name: Name,
  read: () => Value,
): { [Key in Name]?: Value } {
  return (given[name] === undefined ? {} : { [name]: read() }) as { [Key in Name]?: Value };
}

function number(given: JsonObject, name: string, least: number, most: number, absent?: number): number {
  const value = given[name] ?? absent;
  return typeof value === 'number' && value >= least && value <= most ? value : refuse(name);
}

function whole(given: JsonObject, name: string, least: number, most: number): number {
  const value = number(given, name, least, most);
  return Number.isInteger(value) ? value : refuse(name);
}

function oneOf<const Value extends string>(given: JsonObject, name: string, values: readonly Value[]): Value {
  return values.find((value) => value === given[name]) ?? refuse(name);
}

function matching(given: JsonObject, name: string, pattern: RegExp, absent?: string): string {
  const value = given[name] ?? absent;
  return typeof value === 'string' && pattern.test(value) ? value : refuse(name);
}

function refuse(name: string): never {
  throw new OstrelError('bad_request', `Invalid browser input (${name}).`, { details: { param: name } });
}
