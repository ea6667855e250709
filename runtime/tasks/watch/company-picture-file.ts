import { join } from 'node:path';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { dataEntries } from '../../storage/data-entries.ts';

interface CompanyPicture {
  text: string;
  /** When its writer looked at the company. */
  at: number;
  /** The time up to which lines were read. */
  through: number;
  model: string;
}

const fileName = dataEntries.companyPicture;
const form = /^<!-- company picture · looked (\S+) · through (\d+) · model (\S+) -->\n(.*)$/s;

/** Nothing when the file is missing, unreadable, empty or not the runtime's own. */
export function readCompanyPicture(dataDir: string): CompanyPicture | undefined {
  const [, looked = '', through, model = '', body = ''] = form.exec(readOrEmpty(join(dataDir, fileName))) ?? [];
  const picture = { text: body.trim(), at: Date.parse(looked), through: Number(through), model };
  return picture.text && Number.isFinite(picture.at) ? picture : undefined;
}

export function storeCompanyPicture(dataDir: string, { text, at, through, model }: CompanyPicture): void {
  const facts = `looked ${new Date(at).toISOString()} · through ${through} · model ${model.replace(/\s+/g, '-') || '-'}`;
  writeFileAtomic(join(dataDir, fileName), `<!-- company picture · ${facts} -->\n${text.trim()}\n`);
}

function readOrEmpty(file: string): string {
  try {
    return readFileSync(file, 'utf8').replace(/\r\n?/g, '\n');
  } catch {
    return '';
  }
}
