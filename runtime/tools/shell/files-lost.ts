import { statSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { lostAt } from '../../security/gate/yes.ts';
import type { Services } from '../../services.ts';
import { isKnown } from '../files/seen-files.ts';
import { stateAt } from '../files/trees.ts';
import type { ToolContext } from '../tool-context.ts';
import { analyseCommand, shellDialect } from './analysis/analyse-command.ts';
import { fileSteps } from './words/file-steps.ts';

/** The files and folders that a command removes or writes over, as far as its text tells. */
export function pathsLost({ outside }: Pick<Services, 'outside'>, command: string, cwd: string): string[] {
  const { home, env } = outside;
  const facts = { platform: process.platform, cwd, home, env };
  const steps = shellDialect(process.platform) === 'sh' ? attempt(() => fileSteps(command, facts)) : undefined;
  const lost = steps
    ? steps.flatMap(({ verb, from, to, keeps }) =>
        verb === 'delete' ? { path: from, isRemoved: true } : to && !keeps ? { path: to, isRemoved: false } : [],
      )
    : (attempt(() => analyseCommand(command, facts))?.loses ?? []);
  // What goes into a folder leaves the rest of it alone.
  const isInto = (path: string) => attempt(() => statSync(path).isDirectory()) === true;
  return [...new Set(lost.flatMap(({ path, isRemoved }) => (isRemoved || !isInto(path) ? path : [])))];
}

/** Of these, what the agent has not read or left as it is now: a question names it, and the yes is for no other. */
export async function filesLost(context: ToolContext, command: string, cwd: string): Promise<string[]> {
  const lost = pathsLost(context.services, command, cwd).filter((path) => !isKnown(context, path));
  const states: string[] = [];
  for (const path of lost) states.push(lostAt(path, await stateAt(path, context.signal)));
  return states;
}
