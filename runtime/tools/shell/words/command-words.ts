import { statSync } from 'node:fs';
import { basename, dirname, relative } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import { isThere } from '../../../../machine/files/is-there.ts';
import { pathWithin } from '../../../../machine/files/real-path.ts';
import { blobIdOfPath } from '../../../media/blocks/deliverable-paths.ts';
import type { Services } from '../../../services.ts';
import { shellDialect } from '../analysis/analyse-command.ts';
import { type FileStep, fileSteps } from './file-steps.ts';
import { madePiece } from './made-names.ts';

type Places = Pick<Services, 'files' | 'outside' | 'paths'>;

const maxParts = 4;

/** "rename 4 files in Downloads", for somebody who reads no shell. Nothing for a command that does anything else besides. */
export function commandWords(services: Places, command: string, cwd: string): string | undefined {
  if (shellDialect(process.platform) !== 'sh') return undefined;
  const { home, env } = services.outside;
  const steps = attempt(() => fileSteps(command, { platform: process.platform, cwd, home, env })) ?? [];
  const acting = steps.filter(({ verb }) => verb !== 'list');
  const isFilled = (folder: string) => acting.some(({ to }) => to !== undefined && pathWithin(folder, to));
  const named = new Set(acting.flatMap(({ from, to }) => [from, dirname(from), ...(to ? [to, dirname(to)] : [])]));
  const told = steps.filter(({ verb, from }) =>
    verb === 'list' ? acting.length > 0 && !named.has(from) : verb !== 'make' || !isFilled(from),
  );
  const groups = new Map<string, [FileStep, ...FileStep[]]>();
  for (const step of told.length > 0 ? told : steps) {
    const key = JSON.stringify([step.verb, sourceOf(services, step), step.to && dirname(step.to)]);
    const group = groups.get(key);
    if (group) group.push(step);
    else groups.set(key, [step]);
  }
  return groups.size <= maxParts
    ? listText([...groups.values()].map((group) => groupText(services, group)))
    : undefined;
}

/** The folder or the site that it comes from; nothing for a stored file, whose folder has no name for people. */
function sourceOf({ paths }: Places, { verb, from }: FileStep): string {
  if (verb === 'list' || verb === 'download') return from;
  return blobIdOfPath(paths, from) ? '' : dirname(from);
}

/** Steps of one kind, from one folder to one other. */
function groupText(services: Places, group: readonly [FileStep, ...FileStep[]]): string {
  const [{ verb, from, to }] = group;
  const source = sourceOf(services, { verb, from });
  const target = to === undefined ? undefined : dirname(to);
  const what = whatText(services, group);
  const at = source && folderText(services, source);
  const into = target && folderText(services, target);
  const newName = group.length === 1 && to && basename(to) !== nameOf(services, from) ? `"${basename(to)}"` : '';
  const replaced = group.filter((step) => step.to && !step.keeps && isThere(step.to)).length;
  const meet = new Set(group.map((step) => step.to)).size < group.length;
  const mayReplace = group.some((step) => step.to && !step.keeps && (meet || step.to.includes(madePiece)));
  const end =
    replaced > 0
      ? ` (this replaces ${countOf(replaced, 'file')} for good)`
      : mayReplace
        ? ' (this replaces files of the same name for good)'
        : '';
  switch (verb) {
    case 'list':
      return `look into ${at}`;
    case 'make':
      return `make ${what} in ${at}`;
    case 'download':
      return `download ${group.map((step) => `"${basename(step.to ?? '')}"`).join(', ')} from ${source} into ${into}${end}`;
    case 'copy':
    case 'move':
      if (verb === 'move' && source === target) return `rename ${what}${newName && ` to ${newName}`} in ${into}${end}`;
      return `${verb} ${what}${at && ` from ${at}`} into ${into}${newName && ` as ${newName}`}${end}`;
    case 'delete':
      return `delete for good ${what} in ${at}`;
    default:
      verb satisfies 'read';
      return `${verb} ${what} in ${at}`;
  }
}

function whatText(services: Places, group: readonly FileStep[]): string {
  const isFolder = ({ verb, from }: FileStep) =>
    verb === 'make' || attempt(() => statSync(from).isDirectory()) === true;
  const folders = group.filter(isFolder).length;
  const [first] = group;
  if (first && group.length === 1) {
    const name = `"${nameOf(services, first.from)}"`;
    if (folders === 0) return name;
    return `the folder ${name}${first.verb === 'delete' ? ' with all in it' : ''}`;
  }
  return countOf(
    group.length,
    folders === 0 ? 'file' : folders === group.length ? 'folder' : 'file or folder',
    folders > 0 && folders < group.length ? 'files and folders' : undefined,
  );
}

function nameOf({ files, paths }: Places, path: string): string {
  const id = blobIdOfPath(paths, path);
  return (id && files.get(id)?.name) || basename(path);
}

/** As people name it: from their home folder or from the workspace. */
function folderText(services: Places, folder: string): string {
  const { outside, paths } = services;
  if (basename(folder).includes(madePiece)) return `folders in ${folderText(services, dirname(folder))}`;
  if (folder === paths.workspace) return 'the workspace';
  if (folder === outside.home) return 'the home folder';
  const root = [paths.workspace, outside.home].find((one) => pathWithin(one, folder));
  return root ? relative(root, folder) : folder;
}
