import { readdirSync, statSync } from 'node:fs';
import { dirname, join, parse } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { lostAt } from '../../security/gate/yes.ts';
import type { Services } from '../../services.ts';
import { isKnown } from '../files/seen-files.ts';
import { inBatches, stateAt } from '../files/trees.ts';
import type { ToolContext } from '../tool-context.ts';
import { analyseCommand, shellDialect } from './analysis/analyse-command.ts';
import { type FileStep, fileSteps } from './words/file-steps.ts';
import { namesMatching } from './words/names-matching.ts';

const mostAlternatives = 100;

interface LostPath {
  path: string;
  /** With all that is in it; else it is a file that is written over. */
  isRemoved: boolean;
}

export interface Loss extends LostPath {
  /** As a question names it. */
  state: string;
}

/** The files and folders that a command removes or writes over, as far as its text tells. */
export function pathsLost({ outside }: Pick<Services, 'outside'>, command: string, cwd: string): LostPath[] {
  const { home, env } = outside;
  const facts = { platform: process.platform, cwd, home, env };
  const steps = shellDialect(process.platform) === 'sh' ? attempt(() => fileSteps(command, facts)) : undefined;
  const lost = steps?.flatMap(lostBy) ?? attempt(() => analyseCommand(command, facts))?.loses.flatMap(named) ?? [];
  return [...new Map(lost.map((one) => [one.path, one])).values()];
}

/** Nobody knows which of a folder's files an unclear pattern means. */
function named({ path, isRemoved }: LostPath): LostPath[] {
  const folder = path.replace(/[\\/][^\\/]*[*?[{].*$/s, '') || parse(path).root;
  const namesOf = (one: string) => (one.includes('{') ? undefined : /[*?[]/.test(one) ? namesMatching(one) : [one]);
  return alternatives([path])
    .flatMap((one) => namesOf(one) ?? [folder])
    .map((one) => ({ path: one, isRemoved }));
}

/** What `{old,new}` stands for, unless that is very much. */
function alternatives(paths: string[]): string[] {
  const braces = /\{([^{}]*,[^{}]*)\}/;
  const next = paths.flatMap(
    (path) =>
      braces
        .exec(path)?.[1]
        ?.split(',')
        .map((part) => path.replace(braces, () => part)) ?? [path],
  );
  return next.length === paths.length || next.length > mostAlternatives ? paths : alternatives(next);
}

function lostBy({ verb, from, to, keeps }: FileStep): LostPath[] {
  if (verb === 'delete') return [{ path: from, isRemoved: true }];
  if (!to || keeps) return [];
  if (!isFolder(from)) return [{ path: to, isRemoved: false }];
  // Its files go over those of the same names in the other folder, which `cp -r new/. old` names itself.
  const names = attempt(() => readdirSync(from)) ?? [];
  return [to, ...names.map((name) => join(dirname(to), name))].map((path) => ({ path, isRemoved: true }));
}

export async function statesLost(paths: readonly LostPath[], signal?: AbortSignal): Promise<Loss[]> {
  // What goes into a folder leaves the rest of it alone.
  const lost = paths.flatMap((one) => (one.isRemoved || !isFolder(one.path) ? { ...one, state: '' } : []));
  await inBatches(lost, async (one) => {
    one.state = lostAt(one.path, await stateAt(one.path, signal));
  });
  return lost;
}

/** What of it the agent has not read or left as it is now: the person's yes is for no other. */
export async function filesLost(context: ToolContext, lost: readonly LostPath[]): Promise<string[]> {
  const news = lost.filter(({ path }) => !isKnown(context, path));
  return (await statesLost(news, context.signal)).map(({ state }) => state);
}

function isFolder(path: string): boolean {
  return attempt(() => statSync(path).isDirectory()) === true;
}
