// A memory path is relative to the memory folder, with "/" between its parts.

import { isAbsolute, relative } from 'node:path';
import { throwBadRequest } from '../../common/errors.ts';
import { mebibyte } from '../../common/sizes.ts';
import { foldForMatch } from '../../common/text/keywords.ts';
import { realPathWithin } from '../../machine/files/real-path.ts';

export const maxNoteBytes = 4 * mebibyte;

const maxSlugChars = 60;

export function isNotePath(text: string): boolean {
  return /\.md$/i.test(text);
}

/** Such files and folders are never notes, nor is anything below them. */
export function isHiddenName(name: string): boolean {
  return /^[._]/.test(name);
}

export function noteId(path: string): string {
  return path.replaceAll('/', ':');
}

export function notePath(id: string): string {
  return id.replaceAll(':', '/');
}

export function pathIn(folder: string, name: string): string {
  return folder ? `${folder}/${name}` : name;
}

/** Of a note's path. */
export function folderOf(path: string): string {
  return path.replace(/\/?[^/]*$/, '');
}

export function noteSlug(title: string): string {
  const words = foldForMatch(title)
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '');
  const slug = words.slice(0, maxSlugChars).replace(/-$/, '') || 'note';
  // Windows keeps these names for devices.
  return /^(con|prn|aux|nul|com\d|lpt\d)$/.test(slug) ? `${slug}-note` : slug;
}

/** Takes a memory path, a note's id, or an absolute path inside `root`. Empty is the top. */
export function checkedPath(root: string, text: string): string {
  let path = text.trim().replaceAll('\\', '/');
  if (isAbsolute(path) || /^[a-z]:\//i.test(path)) {
    if (!isAbsolute(path) || !realPathWithin(root, path)) refusePlace(text);
    path = relative(root, path).replaceAll('\\', '/');
  }
  const parts = path.split(/[/:]/).filter((part) => part !== '' && part !== '.');
  if (parts[0]?.toLowerCase() === 'memory') parts.shift();
  if (parts.some((part) => part === '..' || /[<>"|?*\u0000-\u001f]/.test(part))) refusePlace(text);
  return parts.join('/');
}

export function refusePlace(text: string): never {
  throwBadRequest(`Not a place in the memory folder: ${text}`);
}

/**
 * In such a folder lies what agents at home were told: other models see nothing of it (`runtime/models/home/home-notes.ts`).
 * What the person moves out of it is for all.
 */
export const homeFolder = 'at-home';

/** Of a note, a folder or a note's id. Some file systems take no notice of case. */
export function isHomePath(path: string): boolean {
  return path.toLowerCase().split(/[/:]/).includes(homeFolder);
}

declare const placed: unique symbol;

/** One of which somebody has said whether it is for words told at home. */
export type NoteFolder = string & { [placed]: true };

/** The same folder for what is told at home, or for what all agents read. An agent's comes from `noteFolderFor`. */
export function folderFor(folder: string, isHome: boolean): NoteFolder {
  return placedFolder(folder, isHome) as NoteFolder;
}

function placedFolder(folder: string, isHome: boolean): string {
  if (isHomePath(folder) === isHome) return folder;
  const parts = folder.split('/').filter((part) => part.toLowerCase() !== homeFolder);
  return [...parts, ...(isHome ? [homeFolder] : [])].filter(Boolean).join('/');
}
