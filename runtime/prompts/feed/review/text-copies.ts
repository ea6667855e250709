import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { readTextFile } from '../../../../machine/files/read-text-file.ts';
import { writeFileAtomic } from '../../../../machine/files/write-file-atomic.ts';
import type { Services } from '../../../services.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import { cleanPromptText } from '../../texts/clean-prompt-text.ts';
import { lineChanges } from '../../texts/line-changes.ts';
import { promptCopyLimits } from '../../texts/prompt-names.ts';

const maxChangeChars = 8000;

/** A company's or an agent's copy in the form that standards are compared in; empty when there is none. */
export function readOwnCopy(file: string): string {
  const result = readTextFile(file, promptCopyLimits);
  if (result.kind === 'problem') throw new Error(`Own text is ${result.problem}.`);
  return result.kind === 'ok' ? cleanPromptText(result.text) : '';
}

/** Keeps a whole text where an agent can read it, and gives the path. The same text gives the same file. */
export function saveReferenceCopy({ paths, rootWatcher }: Services, label: string, text: string): string {
  const name = `${label.replace(/[^a-z0-9.-]+/gi, '-')}-${sha256Hex(text)}.md`;
  const file = join(paths.data, dataEntries.prompts, 'updates', name);
  if (!existsSync(file)) writeFileAtomic(file, `${text}\n`, rootWatcher);
  return file;
}

/** Shows an agent how a standard changed. */
export function standardChangeLines(services: Services, label: string, before: string, now: string): string[] {
  const changes = lineChanges(before, now);
  const readsAsLines = changes && changes.join('\n').length <= maxChangeChars;
  return [
    ...(readsAsLines
      ? ['What changed in the standard (was / now):', ...changes]
      : ['More changed than reads as lines.']),
    `The whole standard before: ${saveReferenceCopy(services, label, before)}`,
    `And now: ${saveReferenceCopy(services, label, now)}`,
  ];
}
