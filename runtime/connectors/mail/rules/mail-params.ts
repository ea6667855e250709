import type { JsonObject } from '../../../../common/json.ts';
import { MailError } from '../mailbox/mail-error.ts';
import { isMailAddress, type MailAddress, writtenAddresses } from '../mime/mail-address.ts';

export const maxLetterFiles = 10;
export const maxAddresses = 100;

interface TextRule {
  required?: boolean;
  max?: number;
}

/** One text or a list; each may hold several people. */
export function addressParam(args: JsonObject, key: string, required = false): MailAddress[] {
  const value = args[key] ?? [];
  const texts = Array.isArray(value) ? value : [value];
  const people = texts.flatMap((text) => {
    if (typeof text !== 'string') throw new MailError(`${key} must be addresses.`);
    const found = writtenAddresses(text);
    if ((text.trim() && found.length === 0) || !found.every(({ address }) => isMailAddress(address))) {
      throw new MailError(`${key} has something that is not an email address.`);
    }
    return found;
  });
  if (required && people.length === 0) throw new MailError(`${key} needs at least one address.`);
  refuseTooMany(people, key);
  return people;
}

export function refuseTooMany(people: readonly MailAddress[], key: string): void {
  if (people.length > maxAddresses) throw new MailError(`${key} has more than ${maxAddresses} addresses.`);
}

/** An empty text counts as not given. */
export function textParam(
  args: JsonObject,
  key: string,
  { required = false, max = 1_000_000 }: TextRule = {},
): string | undefined {
  const value = args[key] ?? '';
  if (typeof value !== 'string') throw new MailError(`${key} must be text.`);
  if (value.length > max) throw new MailError(`${key} is too long.`);
  if (required && !value) throw new MailError(`${key} is missing.`);
  return value || undefined;
}

export function requiredText(args: JsonObject, key: string, max?: number): string {
  return textParam(args, key, { required: true, max }) ?? '';
}
