import { type MarkedSpan, replaceSpans } from '../../../../common/redaction/replace-spans.ts';
import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import { Redactor } from './redactor.ts';
import { exactSpelling, minValueChars, valueVariants } from './spelling.ts';
import { ValueIndex } from './value-index.ts';

const withheld = '[Output withheld: it contained the value of a stored secret this call used.]';
const fragmentChars = 16;

/**
 * Masks, in the output of a call, the values it used (by secret id): also encoded, spaced or cut to a long fragment.
 * A short value cannot be told from chance, and masking it would give it away, so then nothing is shown.
 */
export function maskSecrets(text: string, values: ReadonlyMap<string, string>): string {
  const used = [...values].filter(([, value]) => value !== '');
  if (used.length === 0) return text;
  const shows = (value: string) => [value, ...valueVariants(value)].some((form) => text.includes(form));
  if (used.some(([, value]) => value.length < minValueChars && shows(value))) return withheld;

  const redactor = new Redactor();
  const fragments = new ValueIndex(exactSpelling);
  for (const [id, value] of used) {
    redactor.set(id, value);
    fragments.add(id, fragmentsOf(value));
  }
  return maskFragments(redactor.redact(text), fragments);
}

function fragmentsOf(value: string): string[] {
  const starts = { length: value.length - fragmentChars + 1 };
  return [...new Set(Array.from(starts, (_, start) => value.slice(start, start + fragmentChars)))];
}

function maskFragments(text: string, fragments: ValueIndex): string {
  const spans: MarkedSpan[] = [];
  for (const { start, end, id } of fragments.matches(text)) {
    const last = spans.at(-1);
    if (last && start < last.end) last.end = end;
    else spans.push({ start, end, mark: secretHandle(id) });
  }
  return replaceSpans(text, spans);
}
