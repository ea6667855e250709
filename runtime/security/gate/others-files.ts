// What a file is to those whom a turn is for. Where it lies and what was there decides, and not what it is called: they have a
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
import { asCrowd, isMailSender } from '../../visibility/colleague-ids.ts';
import type { ColleagueTurnNeeds } from '../../visibility/colleague-turn.ts';
import { colleagueView, namesOfColleagues } from '../../visibility/colleague-turn.ts';
import { plainName, realPathReadings, realPathWithin, resolveRealPath } from '../real-path.ts';
import { seriesOfFile, seriesOfMade } from '../requests/request-place.ts';
import type { StepOfRun } from './gate-request.ts';
import { seesStoredFile } from './hidden-files.ts';
import { isFileNamed } from './named-to-owner.ts';

/**
 * "own": theirs to read, or where a step writes, moves or deletes, what the turn has made or may change already, and a new
 * file in their folder. "new": nothing yet. "there": something that was there before, or that only another PC knows.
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
export function othersFolder(
  services: Pick<Services, 'clock' | 'paths' | 'kv' | 'apps' | 'people'>,
  people: readonly string[],
): string {
  const nameOf = (id: string) => {
    const mailbox = isMailSender(id) && services.apps.connectors().find((one) => appSource(one.id) === id);
    return mailbox ? mailboxLabel(mailbox) : namesOfColleagues(services, [id]);
  };
  const crowd = asCrowd(people).sort();
  const name = safeFileName(crowd.map(nameOf).join(' and '));
  return join(services.paths.workspace, othersName, ownName(services, name, crowd.join(' ')));
}

/** Whoever is outside chooses their own name, and must not read by it what lies there for another one. */
function ownName({ kv, clock }: Pick<Services, 'clock' | 'kv'>, name: string, crowd: string): string {
  for (let number = 1; ; number++) {
    const wanted = number === 1 ? name : `${name} ${number}`;
    const key = wanted.toLowerCase();
    if (kv.insert(folderNames, key, crowd, clock.now()) || kv.get(folderNames, key) === crowd) return wanted;
  }
}

/** Nothing for what is no file, in the owner's own turn, and for what they may read like any other. `isNoted`: of the turn. */
export function fileOfOthers(
  services: ColleagueTurnNeeds & Pick<Services, 'clock' | 'paths' | 'files' | 'apps'>,
  { capability, path, elsewhere, runId }: StepOfRun,
  isNoted: (series: string) => boolean,
): FileOfOthers | undefined {
  const isRead = capability === 'read';
  const view = path && (isRead || capability === 'write') ? colleagueView(services, runId) : undefined;
  if (!path || !view) return undefined;
  if (isRead && seesStoredFile(services, view, path)) return 'own';
  if (elsewhere) return isRead ? undefined : 'there';
  // Not followed below the workspace: a link in place of the folder would lead elsewhere.
  const folder = join(foldersOfOthers(services), basename(othersFolder(services, view.people)));
  const readings = realPathReadings(path, services.paths.workspace);
  if (isRead) {
    return readings.every((real) => realPathWithin(folder, real) || isNoted(seriesOfMade(real))) ? 'own' : undefined;
  }
  const found = readings.map((real): FileOfOthers => {
    const mayChange = isNoted(seriesOfFile(real)) || isFileNamed(services, runId, real);
    if (mayChange && !attempt(() => lstatSync(real).isDirectory())) return 'own';
    const original = originalOf(services, real);
    if ([real, original].some(exists)) return 'there';
    return realPathWithin(folder, original) ? 'own' : 'new';
  });
  return states.findLast((state) => found.includes(state));
}

/** A part's worktree has other names for the files of the folder into which it is merged. */
function originalOf(services: Pick<Services, 'paths' | 'kv'>, real: string): string {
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
