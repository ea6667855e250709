import { textPortion } from '../../../common/portion.ts';
import { humanTextMax } from '../../../common/records/agent-folder-info.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import { readTextFile } from '../../../machine/files/read-text-file.ts';
import { type OwnWrites, writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { moveAside } from '../../storage/text-files/rejected-file.ts';

const limits = { maxBytes: 64 * 1024 };

/** The person's own lines to an agent, as far as they reach its prompt. An unusable file reads as empty. */
export function readHumanFile(file: string): string {
  const result = readTextFile(file, limits);
  return result.kind === 'ok' ? firstChars(result.text.trim(), humanTextMax).trim() : '';
}

/** The same for the agent, which learns where the rest of a longer file is. */
export function humanFileForPrompt(file: string): string {
  const result = readTextFile(file, limits);
  const rest = (left: number) =>
    `${left} more characters: files.read ${JSON.stringify({ path: file })} shows all of it`;
  return result.kind === 'ok' ? textPortion(result.text.trim(), humanTextMax, rest) : '';
}

/** Whoever saves has seen only what `readHumanFile` gives, so a file that holds more is kept beside the new one. */
export function writeHumanFile(file: string, text: string, writes: OwnWrites): void {
  const current = readTextFile(file, limits);
  const holdsMore = current.kind === 'ok' ? current.text.trim().length > humanTextMax : current.kind === 'problem';
  if (holdsMore) moveAside(file);
  const next = normalizeText(text).trim();
  writeFileAtomic(file, next && `${next}\n`, writes);
}
