import { statSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { byteSizeText, mebibyte } from '../../../common/sizes.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { realPathWithin } from '../../../machine/files/real-path.ts';

/**
 * What the person reads who is asked about a step that writes over a file: "replace for good what report.md holds (340
 * lines, 12 KB)". Nothing where nothing is lost.
 */
export function replacingWish(path: string, name = path, data?: string): string | undefined {
  const stats = attempt(() => statSync(path));
  if (!stats?.isFile() || stats.size === 0) return undefined;
  const text = stats.size > mebibyte ? undefined : attempt(() => readFileSync(path, 'utf8'));
  const lines =
    text === undefined || text.includes('\0') ? '' : `${countOf(text.trimEnd().split('\n').length, 'line')}, `;
  // Of what is the company's own, in `data`, a backup or the database may have an earlier state.
  const end = data === undefined || realPathWithin(data, path) ? '' : ' for good';
  return `replace${end} what ${name} holds (${lines}${byteSizeText(stats.size)})`;
}
