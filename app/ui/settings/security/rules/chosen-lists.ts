import type { RequestPlace } from '../../../../../common/records/security-request.ts';
import type { ChosenCategory } from '../../../../../common/security/open-places.ts';
import { appKey } from '../../../../../common/security/security-settings.ts';
import { urlHost } from '../../../../../common/web-hosts.ts';

export interface ChosenListRule {
  kind: RequestPlace['kind'];
  label: string;
  placeholder: string;
  empty: string;
  normalize(typed: string): string | undefined;
}

const maxListEntries = 50;

const folders = {
  kind: 'folder',
  label: 'Folder on the PC',
  placeholder: 'Folder on the PC, e.g. C:\\Users\\…\\Documents',
  empty: "Only the team's own folders so far",
  normalize: normalizeFolder,
} as const;

export const chosenLists: Readonly<Record<ChosenCategory, ChosenListRule>> = {
  read: folders,
  write: folders,
  computer: {
    kind: 'app',
    label: 'App',
    placeholder: 'App, e.g. excel',
    empty: 'No apps chosen yet',
    normalize: normalizeApp,
  },
  web: {
    kind: 'site',
    label: 'Site',
    placeholder: 'Site, e.g. shop.example.com',
    empty: 'No sites yet – the app asks before the first visit to each',
    normalize: normalizeSite,
  },
};

export function normalizeFolder(typed: string): string | undefined {
  let path = typed
    .trim()
    .replace(/^"(.*)"$/s, '$1')
    .trim();
  if (path.includes('\0') || !/^([a-z]:[\\/]|\/|\\\\)/i.test(path)) return undefined;
  while (path.length > 3 && /[\\/]$/.test(path)) path = path.slice(0, -1);
  return path;
}

export function normalizeApp(typed: string): string | undefined {
  const name = appKey(typed.split(/[\\/]/).at(-1) ?? '').trim();
  return /^[^\0"<>|]{1,80}$/.test(name) ? name : undefined;
}

export function normalizeSite(typed: string): string | undefined {
  const host = /\s/.test(typed.trim()) ? '' : urlHost(typed);
  return host.length <= 253 && /^([a-z\d-]+(\.[a-z\d-]+)*|[\da-f:]+)$/.test(host) ? host : undefined;
}

/** The longer list, or why it does not take the entry. */
export function addToList(list: readonly string[], entry: string): string[] | string {
  if (list.some((other) => other.toLowerCase() === entry.toLowerCase())) return 'It is in the list already.';
  return list.length < maxListEntries ? [...list, entry] : `The list is full: it holds ${maxListEntries} entries.`;
}
