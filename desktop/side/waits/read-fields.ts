import type { JsonObject } from '../../../common/json.ts';

/** What is wrong with a request, in words for the agent. */
export class Refusal extends Error {}

export function refuse(text: string): never {
  throw new Refusal(text);
}

export function boundedText(value: unknown, label: string, least: number, most: number): string {
  if (typeof value !== 'string') refuse(`${label} must be text.`);
  if (value.length < least) refuse(`${label} is empty.`);
  return value.length > most ? refuse(`${label} is longer than ${most} characters.`) : value;
}

export function numberOf(value: unknown, label: string, least: number, most: number): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) refuse(`${label} must be a number.`);
  return value < least || value > most ? refuse(`${label} must be between ${least} and ${most}.`) : value;
}

export function wholeOf(value: unknown, label: string, least: number, most: number): number {
  return Number.isInteger(value) ? numberOf(value, label, least, most) : refuse(`${label} must be a whole number.`);
}

export function flagOf(value: unknown, label: string): boolean {
  return typeof value === 'boolean' ? value : refuse(`${label} must be true or false.`);
}

type Readers<Record> = { [Name in keyof Record]-?: (value: unknown, name: Name & string) => Record[Name] };

/** The fields that are given, in the order of the readers, and nothing else. */
export function readGiven<Record>(given: JsonObject, readers: Readers<Record>): Record {
  const read: JsonObject = {};
  for (const name of Object.keys(readers) as (keyof Record & string)[]) {
    const value = given[name] === undefined ? undefined : readers[name](given[name], name);
    if (value !== undefined) read[name] = value;
  }
  return read as Record;
}
