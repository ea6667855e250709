import { isDigitCode, readNumber } from '../blocks/values/numbers.ts';
import { firstChars } from '../text/cut-text.ts';
import { type InputTypes, inputTypes } from './input-types.ts';

/** What stands in a field. */
export interface HeldValue {
  text: string;
  /** No more letters go in. */
  isFull: boolean;
}

const isNumeric = (type: string) => type === 'number' || type === 'range';

/** Whether it takes one whole value. */
export function takesWhole(type: string): boolean {
  return exampleOf(type) !== undefined;
}

function exampleOf(type: string): string | undefined {
  const types: InputTypes = inputTypes;
  return types[type]?.whole;
}

/**
 * Whether a text that is to be typed is set whole: its keys would land in one part of the field, or in another one in each
 * language, or beside the number that stands there. Some pages take a code digit by digit, in empty fields.
 */
export function typesWhole({ type, isEmpty }: { type: string; isEmpty: boolean }, typed: string): boolean {
  return takesWhole(type) && !(type === 'number' && isEmpty && /^\d*$/.test(typed));
}

/** The value as the field takes it, or why the agent has to write another. */
export function wholeValue(type: string, written: string): { value: string } | { problem: string } {
  const value = written.trim();
  const read = isNumeric(type) && !isDigitCode(value) ? readNumber(value) : undefined;
  if (typeof read === 'object') return { problem: `"${value}" may be ${read.unclear} – nothing was entered.` };
  return { value: read === undefined ? value : String(read) };
}

/** `bounds`: what the field says of the numbers or days that it takes. */
export function notTakenText(type: string, written: string, bounds: string): string {
  const given = JSON.stringify(firstChars(written, 60));
  const example = exampleOf(type);
  const takes = example ? ` It takes ${example}${bounds}.` : '';
  return `The field did not take the value ${given}.${takes}`;
}

/** Why nothing was chosen in a list. */
export function notChosenText(
  { refused, options = [] }: { refused: string; options?: string[] },
  wanted: string[],
): string {
  const listed = firstChars(options.map((option) => JSON.stringify(option)).join(', '), 300);
  const asked = firstChars(wanted.map((word) => JSON.stringify(word)).join(', '), 80);
  if (refused === 'several') return `Several options match ${asked}: I choose one of ${listed}.`;
  if (refused === 'not-held') return `The page did not keep ${asked}; now ${listed || 'nothing'} is chosen.`;
  return `No option matches ${asked}${listed && ` (options: ${listed})`}.`;
}

/** Why a text that was filled in doesn't stand there; nothing when it does, in whatever form the page gives it. */
export function notHeldText(type: string, written: string, { text, isFull }: HeldValue): string | undefined {
  const [given, now] = [written.trim(), text.trim()];
  if (takesWhole(type)) return given === now ? undefined : 'The page put something else there instead.';
  if (given && !now) return 'The page took the text out of the field again.';
  if (writtenDate.test(given) && isRegrouped(given, now)) {
    return `The page made ${JSON.stringify(now)} of this date: it is written there as the field shows it.`;
  }
  const isCut = isFull && now.length < given.length && given.startsWith(now);
  return isCut ? `The field took only the first ${now.length} of ${given.length} characters.` : undefined;
}

const writtenDate = /^(?:\d{4}([./-])\d{1,2}\1\d{1,2}|\d{1,2}([./-])\d{1,2}\2\d{4})$/;

/** "2027-03-12" in a field that puts its own marks between day, month and year comes to "20/27/0312". */
function isRegrouped(given: string, now: string): boolean {
  const [groups, others] = [given, now].map((text) => text.match(/\d+/g) ?? []);
  return groups?.join('') === others?.join('') && groups?.join(' ') !== others?.join(' ');
}
