import { lstatSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { sha256Hex } from '../../machine/encodings.ts';

export function writeFiles(folder: string, files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}

/** Every entry with its content and its time of change: a file that came and went still shows in its folder's time. */
export function fingerprint(folder: string): Record<string, string> {
  const names = ['.', ...readdirSync(folder, { recursive: true, encoding: 'utf8' })];
  return Object.fromEntries(
    names.map((name) => {
      const status = lstatSync(join(folder, name));
      const content = status.isFile() ? readFileSync(join(folder, name)) : '';
      return [name, `${status.mtimeMs} ${status.mode} ${sha256Hex(content)}`];
    }),
  );
}

/** The files under the folder whose bytes hold the word. Links are left out: a coding agent keeps some to its own large program. */
export function filesHolding(folder: string, word: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) =>
    attempt(() => lstatSync(join(folder, name)).isFile() && readFileSync(join(folder, name)).includes(word)),
  );
}
