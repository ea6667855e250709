import { existsSync } from 'node:fs';
import { liesWithin, pathsOf } from '../../../machine/files/platform.ts';
import type { Environment } from '../../outside/addresses.ts';
import { blockedLead } from '../../security/gate/gate-texts.ts';
import type { Services } from '../../services.ts';
import { placeProblem, placeProblemReal } from '../places/place-problem.ts';
import { type ProtectedPlaces, protectedPlacesOf } from '../places/protected-places.ts';
import { analyseCommand, shellDialect } from './analysis/analyse-command.ts';
import type { CommandFacts, DeleteTarget, SearchRoot } from './analysis/command-state.ts';
import { CommandTooLarge } from './analysis/command-too-large.ts';
import { textInvokes } from './reading/invokes-through-shells.ts';

/** Following links costs system calls; further targets are judged by their names. */
const maxRealChecks = 64;
/** No system starts a shell with a longer text. */
const maxCommandChars = 131_072;
const tooLarge = `${blockedLead} This command stands for too much to check what it would delete or search. I split it up, or write its data to a file.`;
const wipesDisks = /^(mkfs(\..+)?|wipefs|format|diskpart|format-volume|clear-disk)$/;

/** Why a command must not run, whoever would run it and in either security mode. A list is a program and its arguments. */
export function commandRefusal(
  services: Services,
  command: string | readonly string[],
  { cwd = services.paths.workspace, env = services.outside.env }: { cwd?: string; env?: Environment } = {},
): string | undefined {
  const facts = { platform: process.platform, home: services.outside.home, cwd, env, exists: existsSync };
  const text = typeof command === 'string' ? command : command.map(quoted).join(' ');
  return refusalOfCommand(text, facts, protectedPlacesOf(services));
}

export function refusalOfCommand(command: string, facts: CommandFacts, places: ProtectedPlaces): string | undefined {
  if (command.length > maxCommandChars) return tooLarge;
  if (textInvokes(command, shellDialect(facts.platform), (program) => wipesDisks.test(program))) {
    return `${blockedLead} This command would wipe a disk. That is for the person to do themselves.`;
  }
  try {
    const { deletes, searches } = analyseCommand(command, facts);
    return [
      ...deletes.map((target, index) => deleteRefusal(target, places, index < maxRealChecks)),
      ...searches.map((root) => searchRefusal(root, places)),
    ].find(Boolean);
  } catch (error) {
    if (error instanceof CommandTooLarge) return tooLarge;
    throw error;
  }
}

function deleteRefusal(
  { target, contents, command, split }: DeleteTarget,
  places: ProtectedPlaces,
  followLinks: boolean,
) {
  const problem = split ?? (followLinks ? placeProblemReal : placeProblem)(target, places, contents);
  return (
    problem &&
    `${blockedLead} Its recursive delete (${command}) is refused: ${problem}. files.delete takes exact paths, and its dryRun shows what would go.`
  );
}

function searchRefusal({ dir, hidden }: SearchRoot, { browsers, platform }: ProtectedPlaces): string | undefined {
  const { relative, sep } = pathsOf(platform);
  const isHidden = (profile: string) =>
    relative(dir, profile)
      .split(sep)
      .some((name) => /^(\.|appdata$)/i.test(name));
  const reached = browsers.find(
    ({ dir: profile }) =>
      liesWithin(profile, dir, platform) || (liesWithin(dir, profile, platform) && (hidden || !isHidden(profile))),
  );
  return (
    reached &&
    `${blockedLead} Its recursive search of ${dir} would read ${reached.what} (${reached.dir}). I search a narrower folder, or use files.search.`
  );
}

function quoted(word: string): string {
  return /^[\w./:-]+$/.test(word) ? word : `'${word.replaceAll("'", process.platform === 'win32' ? "''" : "'\\''")}'`;
}
