// In a turn that others' words woke, what a step does to a file decides, and not what the file is called: those people have a
// folder of their own for new ones, and whatever was there before is the owner's to change.
import { lstatSync } from 'node:fs';
import { join, parse, relative, sep } from 'node:path';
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

const states = ['own', 'new', 'there'] as const;

/** Where such a turn puts new files without asking. The person finds them by the names that it bears. */
export function othersFolder(services: Services, people: readonly string[]): string {
  const nameOf = (id: string) => {
    const mailbox = isMailbox(id) && services.apps.connectors().find((one) => appSource(one.id) === id);
    return mailbox ? mailboxLabel(mailbox) : namesOfColleagues(services, [id]);
  };
  const names = asCrowd(people).sort().map(nameOf).join(' and ');
  return join(services.paths.workspace, 'for others', safeFileName(names));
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
  const { workspace } = services.paths;
  // Not followed below the workspace: a link in place of the folder would lead elsewhere.
  const folder = join(resolveRealPath(workspace), relative(workspace, othersFolder(services, people)));
  const found = realPathReadings(path, workspace).map((real): FileOfOthers => {
    if (mayChange(real) && !isFolder(real)) return 'own';
    const original = originalOf(services, real);
    if ([real, original].some(exists)) return 'there';
    return realPathWithin(folder, original) ? 'own' : 'new';
  });
  return states.findLast((state) => found.includes(state));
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
