import type { SecretKind } from '../../../../common/records/secret.ts';
import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import { Redactor } from '../masking/redactor.ts';
import { compactValue, minShortChars } from '../masking/spelling.ts';
import { replaceWholeValue } from '../masking/whole-value.ts';
import { registerValue } from './secret-values.ts';

interface NewValue {
  id: string;
  kind: SecretKind;
  stored: string;
}

/**
 * Gives the function that puts handles in the place of values which the vault does not know yet. Labels, descriptions
 * and tags pass it before they are stored in the clear. A short value counts only as a whole word.
 */
export function withoutValues(values: NewValue[]): (text: string) => string {
  const redactor = new Redactor();
  for (const { id, kind, stored } of values) registerValue(redactor, id, kind, stored);
  const words = values.filter(({ kind, stored }) => kind !== 'text' && compactValue(stored).length >= minShortChars);
  const replaceWord = (text: string, { id, stored }: NewValue) => replaceWholeValue(text, stored, secretHandle(id));
  const longestFirst = words.toSorted((a, b) => b.stored.length - a.stored.length);
  return (text) => redactor.redact(longestFirst.reduce(replaceWord, text));
}

/** For a value that has no handle yet, and may never get one. */
export function hideValue(text: string, value: string, mark = '[hidden]'): string {
  const id = 'not-stored';
  return withoutValues([{ id, kind: 'password', stored: value }])(text).replaceAll(secretHandle(id), mark);
}
