import { wholeChars } from '../../../../../common/text/cut-text.ts';
import type { Services } from '../../../../services.ts';
import { positiveWhole } from '../loop-context.ts';

const windowChars = 3600;

/** One piece of a long text. The whole is masked first: a secret across a border would not be found. */
export function textWindow({ secrets }: Services, whole: string, given: unknown): string {
  const text = secrets.redact(whole);
  const from = positiveWhole(given) ?? 0;
  const to = from + windowChars;
  return (
    wholeChars(text.slice(from, to)) + (text.length > to ? `\n[… ${text.length - to} more characters, from ${to}]` : '')
  );
}
