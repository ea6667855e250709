import { attempt } from '../../../common/attempt.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { Services } from '../../services.ts';
import { analyseCommand } from './analysis/analyse-command.ts';

/** The files that a command runs by name, and the folders in which it runs something, as far as its text tells. */
export function filesRun(
  { outside, paths }: Pick<Services, 'outside' | 'paths'>,
  command: string,
  { cwd = paths.workspace, env = outside.env }: { cwd?: string; env?: Environment } = {},
): string[] {
  const facts = { platform: process.platform, home: outside.home, cwd, env };
  // One that is too large to be read is refused anyway.
  return [...new Set(attempt(() => analyseCommand(command, facts))?.runs)];
}
