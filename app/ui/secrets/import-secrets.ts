import { errorText } from '../../../common/errors.ts';
import type { ImportSummary } from '../../../common/records/secret.ts';
import { maxImportChars } from '../../../common/records/secret.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { rpc } from '../foundation/link/rpc.ts';
import type { FootLine } from './secret-band-foot.tsx';

/** Files that the person may still need. */
const keptFormats = ['.env file', 'JSON file', 'a password export'];

function importSummary(summary: ImportSummary): string {
  const { format, added, cards, keys, differing, unchanged, skipped, failed, reviewer } = summary;
  const counts = [
    added && `${countOf(added, 'login')} added`,
    cards && `${countOf(cards, 'card')} added`,
    keys && `${countOf(keys, 'secret')} added`,
    differing && `${differing} differ from stored ones`,
    unchanged && `${unchanged} already stored`,
    skipped && `${skipped} skipped`,
    failed && `${failed} not readable`,
  ].filter(Boolean);
  const allTaken = !failed && !skipped && !summary.shortened;
  return presentTexts([
    `${counts.join(' · ') || 'Nothing new'} (${format}).`,
    reviewer && `${reviewer} now names, describes and checks them.`,
    allTaken && !keptFormats.includes(format) && 'The export file can go now: it holds every password in plain text.',
  ]).join(' ');
}

export async function importFiles(files: readonly File[]): Promise<FootLine> {
  const texts: string[] = [];
  let tone: FootLine['tone'] = 'ok';
  for (const file of files) {
    try {
      if (file.size > maxImportChars) throw new Error('The file is larger than 5 MB.');
      texts.push(importSummary(await rpc.call('secrets.import', { text: await file.text(), fileName: file.name })));
    } catch (error) {
      texts.push(`${file.name}: ${errorText(error)}`);
      tone = 'error';
    }
  }
  return { text: texts.join(' '), tone };
}
