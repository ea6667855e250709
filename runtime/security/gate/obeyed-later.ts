// What somebody writes into the workspace now, a program or an agent with more rights may run or obey later. So it is asked
// about when it is written in a turn for others than the owner.
import { existsSync, readdirSync } from 'node:fs';
import { dirname, relative, sep } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';
import { realPathWithin } from '../real-path.ts';
import { obeyedFile } from './obeyed-files.ts';

/** What is read, and not run. Programs have ever new names, so for outsiders these are listed. */
const documents =
  /\.(?:pdf|docx?|xlsx?|pptx?|od[tsp]|rtf|txt|md|csv|tsv|json|xml|html?|eml|msg|ics|vcf|log|epub|pages|numbers|key|org|rst|adoc|srt|vtt|bib|gpx|kml|geojson|ofx|qif|sta|png|jpe?g|gif|webp|heic|svg|tiff?|bmp|avif|mp3|m4a|wav|ogg|opus|flac|mp4|mov|webm|mkv|zip|7z|gz|tar|p7s)$/i;

/**
 * What runs or obeys the file later. `path` and `workspace` are real paths. A project that the turn itself has begun is nobody
 * else's yet: `hasBegun` knows its folder.
 */
export function obeyedLaterBy(
  path: string,
  workspace: string,
  people: readonly string[],
  hasBegun: (folder: string) => boolean,
): string | undefined {
  const route = routeIn(workspace, path);
  const obeyed = obeyedFile(route);
  if (people.some(isOutsider) && !route.startsWith('../')) {
    const isDocument = documents.test(route) && !/(?:^|\/)\./.test(route);
    return obeyed?.by ?? (isDocument ? undefined : 'whoever starts it');
  }
  const isTheirs = () => foldersAbove(path, workspace).some(hasBegun) || newFolder(path, workspace) !== undefined;
  return obeyed?.inProject && isTheirs() ? undefined : obeyed?.by;
}

/**
 * The topmost folder in the workspace that writing there makes or fills: a project of its own, unless it lies in one or is the
 * kind of folder that is obeyed itself.
 */
export function newFolder(path: string, workspace: string): string | undefined {
  const folders = foldersAbove(path, workspace);
  const folder = folders.findLast((one) => !existsSync(one) || namesIn(one)?.length === 0);
  if (!folder || obeyedFile(`${routeIn(workspace, folder)}/-`)) return undefined;
  const around = folders.slice(folders.indexOf(folder) + 1).flatMap((one) => namesIn(one) ?? []);
  // Programs that were installed for a quick job leave their lists in the workspace itself.
  const isWithinProject = around.some(isOfProject) || namesIn(workspace)?.includes('.git');
  return isWithinProject ? undefined : folder;
}

function isOfProject(name: string): boolean {
  return name === '.git' || obeyedFile(name)?.inProject === true;
}

function namesIn(folder: string): string[] | undefined {
  return attempt(() => readdirSync(folder));
}

/** Those below the workspace, the nearest first. */
function foldersAbove(path: string, workspace: string): string[] {
  const folders: string[] = [];
  for (
    let folder = dirname(path);
    folder !== workspace && realPathWithin(workspace, folder);
    folder = dirname(folder)
  ) {
    folders.push(folder);
  }
  return folders;
}

/** A part of a split works in a checkout of its own. */
function routeIn(workspace: string, path: string): string {
  return relative(workspace, path)
    .split(sep)
    .join('/')
    .replace(/^\.worktrees\/[^/]+\/[^/]+\//, '');
}
