import { rmSync } from 'node:fs';
import type { ImportSummary } from '../../../../common/records/secret.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { envFormat, jsonFormat, unknownFormat } from './formats/format-names.ts';

/**
 * Deletes an export of which nothing was left out, and says what became of the file.
 * `hindrance` is the caller's own reason to keep it.
 */
export function importFileOutcome(path: string, summary: ImportSummary, hindrance?: string): string {
  if (summary.format === envFormat || summary.format === jsonFormat) {
    return 'Kept: a .env or JSON file is a working file of its own.';
  }
  const kept = (why: string) => `Kept: ${why}, so the export stays at ${path} – it holds every password in plain text.`;
  const reason = reasonToKeep(summary) ?? hindrance;
  if (reason) return kept(reason);
  try {
    rmSync(path, { force: true });
    return 'Deleted: every value is in the catalog now, and the export held them in plain text.';
  } catch {
    return kept('the export could not be deleted');
  }
}

function reasonToKeep({ format, failed, skipped, shortened }: ImportSummary): string | undefined {
  const were = (count: number) => countOf(count, 'entry was', 'entries were');
  if (format === unknownFormat) return "not a known password manager's export";
  if (failed) return `${were(failed)} not stored completely (e.g. a 2FA key the vault could not read)`;
  if (skipped) return `${were(skipped)} not imported (e.g. a note or a row without a password)`;
  if (shortened) return `${were(shortened)} shortened (e.g. a long name or an address with a query)`;
  return undefined;
}
