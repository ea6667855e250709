// How a column of the database holds what the code has of it. None of these throws on bad stored data.

import {
  boolToInt,
  intToBool,
  jsonList,
  jsonObject,
  numberOrUndefined,
  orNull,
  textOrUndefined,
  toJson,
} from '../columns.ts';
import { unturned } from '../text/unturned.ts';

export type Stored = string | number | null;

/** Called with what is stored, it gives the value. A function, because what two PCs compare is the declaration without it. */
export interface Cell<Value> {
  (stored: unknown): Value;
  store(value: Value): Stored;
}

export function cell<Value>(read: (stored: unknown) => Value, store: (value: Value) => Stored): Cell<Value> {
  return Object.assign((stored: unknown) => read(stored), { store });
}

const same = <Value extends Stored>(value: Value) => value;

export const text = cell<string>(String, same);
/** An absent one is empty. */
export const textOrEmpty = cell<string>((stored) => String(stored ?? ''), same);
/** What others have called something. */
export const called = cell<string>(unturned, unturned);
export const maybeText = cell(textOrUndefined, orNull);
/** An empty text is none. */
export const maybeFilled = cell((stored) => textOrUndefined(stored) || undefined, orNull<string>);
export const number = cell<number>(Number, same);
export const maybeNumber = cell(numberOrUndefined, orNull);
/** Whole milliseconds: "in 0.3333 h" is a time, too. */
export const maybeTime = cell(numberOrUndefined, (time) => (time === undefined ? null : Math.round(time)));
export const maybeTrue = cell((stored): true | undefined => intToBool(stored) || undefined, boolToInt);

/** One of a few words, as the code that stored it had it. */
export const word = <Word extends string>() => cell((stored) => stored as Word, same);

export const object = <T extends object>(empty: NoInfer<T>) => cell((stored) => jsonObject<T>(stored) ?? empty, toJson);
export const maybeObject = <T extends object>() =>
  cell(jsonObject<T>, (value: T | undefined) => (value ? toJson(value) : null));

/** An empty one is none. */
export const maybeList = <Item>() =>
  cell(
    (stored): Item[] | undefined => {
      const list = jsonList<Item>(stored);
      return list.length > 0 ? list : undefined;
    },
    (list) => toJson(list ?? []),
  );
export const flag = cell(intToBool, boolToInt);
export const list = <Item>() => cell(jsonList<Item>, toJson);
