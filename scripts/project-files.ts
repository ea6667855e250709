import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { projectDir } from './folders.ts';

/** The files that a check reads: new ones too, which no commit has yet, and none that was just deleted. */
export function projectFiles(...places: string[]): string[] {
  const args = ['ls-files', '-co', '--exclude-standard', ...places];
  const listed = execFileSync('git', args, { cwd: projectDir, encoding: 'utf8' }).split('\n');
  return listed.filter((file) => file && existsSync(join(projectDir, file)));
}
