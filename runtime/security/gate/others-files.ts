// In a turn that others' words woke, what a step does to a file decides, and not what the file is called: those people have a
// folder of their own for new ones, and whatever was there before is the owner's to change.
import { lstatSync } from 'node:fs';
import { basename, join, parse, relative, sep } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { appSource } from '../../../common/origin.ts';
import { safeFileName } from '../../../machine/files/safe-file-name.ts';
import { mailboxLabel } from '../../connectors/mail/watch/mail-wake-note.ts';
import type { Services } from '../../services.ts';
import { worktreesDir } from '../../splits/git/worktrees/worktree-names.ts';
import { worktreeRecords } from '../../splits/git/worktrees/worktree-record.ts';
import { asCrowd, isMailbox, isOutsider } from '../../visibility/colleague-ids.ts';
import { type ColleagueView, namesOfColleagues } from '../../visibility/colleague-turn.ts';
import { plainName, realPathReadings, realPathWithin, resolveRealPath } from '../real-path.ts';
import type { GateRequest, GateStep } from './gate-request.ts';

/**
 * What a step finds where it would write, move or delete. "own": nothing yet, in the folder of those people, or what the turn
 * has made or may change already. "new": nothing yet. "there": something that was there before, or that only another PC knows.
 */
export type FileOfOthers = (typeof states)[number];

const othersName = 'for others';
/** Whose folder bears which name. */
const folderNames = 'folders-for-others';
const states = ['own', 'new', 'there'] as const;

/** Where the folders of all those people lie. */
export function foldersOfOthers({ paths }: Pick<Services, 'paths'>): string {
  return join(resolveRealPath(paths.workspace), othersName);
}

/** Where such a turn puts new files without asking. The person finds them by the names that it bears. */
export function othersFolder(services: Services, people: readonly string[]): string {
  const nameOf = (id: string) => {
    const mailbox = isMailbox(id) && services.apps.connectors().find((one) => appSource(one.id) === id);
    return mailbox ? mailboxLabel(mailbox) : namesOfColleagues(services, [id]);
  };
  const crowd = asCrowd(people).sort();
  const name = safeFileName(crowd.map(nameOf).join(' and '));
  return join(services.paths.workspace, othersName, ownName(services, name, crowd.join(' ')));
}

/** Whoever is outside chooses their own name, and must not read by it what lies there for another one. */
function ownName({ kv, clock }: Services, name: string, crowd: string): string {
  for (let number = 1; ; number++) {
    const wanted = number === 1 ? name : `${name} ${number}`;
    const key = wanted.toLowerCase();
    if (kv.insert(folderNames, key, crowd, clock.now()) || kv.get(folderNames, key) === crowd) return wanted;
  }
}

/** `mayChange` knows the files, by their real paths, that the turn has made or was allowed. */
export function fileOfOthers(
  services: Services,
  { people }: Pick<ColleagueView, 'people'>,
  { path, elsewhere }: Pick<GateStep, 'path' | 'elsewhere'>,
  mayChange: (real: string) => boolean,
): FileOfOthers | undefined {
  if (!path) return undefined;
  if (elsewhere) return 'there';
  const folder = realOthersFolder(services, people);
  const found = realPathReadings(path, services.paths.workspace).map((real): FileOfOthers => {
    if (mayChange(real) && !isFolder(real)) return 'own';
    const original = originalOf(services, real);
    if ([real, original].some(exists)) return 'there';
    return realPathWithin(folder, original) ? 'own' : 'new';
  });
  return states.findLast((state) => found.includes(state));
}

/** What lies in their own folder is theirs to read, and so is what the turn has made: `hasMade` knows that by its real path. */
export function isTheirsToRead(
  services: Services,
  { people }: Pick<ColleagueView, 'people'>,
  { path, elsewhere }: Pick<GateStep, 'path' | 'elsewhere'>,
  hasMade: (real: string) => boolean = () => false,
): boolean {
  if (!path || elsewhere) return false;
  const folder = realOthersFolder(services, people);
  return realPathReadings(path, services.paths.workspace).every(
    (real) => realPathWithin(folder, real) || hasMade(real),
  );
}

/** Not followed below the workspace: a link in place of the folder would lead elsewhere. */
function realOthersFolder(services: Services, people: readonly string[]): string {
  return join(foldersOfOthers(services), basename(othersFolder(services, people)));
}

/** What was there is never an outsider's to change for good. */
export function isAskedEachTurn({ file }: Pick<GateRequest, 'file'>, people: readonly string[]): boolean {
  return file === 'there' && people.some(isOutsider);
}

/** A part's worktree has other names for the files of the folder into which it is merged. */
function originalOf(services: Services, real: string): string {
  if (!realPathWithin(resolveRealPath(worktreesDir(services.paths.workspace)), real)) return real;
  for (const { path, split } of worktreeRecords(services)) {
    const worktree = resolveRealPath(path);
    if (realPathWithin(worktree, real)) return resolveRealPath(relative(worktree, real), split.into);
  }
  return real;
}

/** What cannot be looked at counts as there. Some disks leave out dots, blanks and signs of a name. */
function exists(real: string): boolean {
  const { root } = parse(real);
  const plain = join(root, ...real.slice(root.length).split(sep).map(plainName));
  const isMissing = (path: string) => attempt(() => lstatSync(path, { throwIfNoEntry: false }) === undefined);
  return ![real, plain].every(isMissing);
}

function isFolder(path: string): boolean {
  return attempt(() => lstatSync(path).isDirectory()) ?? false;
}
