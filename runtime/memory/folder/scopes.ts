import type { KnowledgeScope } from '../../../common/records/knowledge.ts';
import { knowledgeScopes } from '../../../common/records/knowledge.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { hostOfAddress } from '../../net/sites.ts';
import { homeFolder, isHomePath } from '../../storage/memory-paths.ts';

// Each scope of knowledge has a fixed folder.

const topFolders: Record<KnowledgeScope, string> = {
  global: 'company',
  space: 'branches',
  agent: 'agents',
  conversation: 'chats',
  website: 'company/websites',
  app: 'company/apps',
  mode: 'company/modes',
  reference: 'references',
};
const maxProcessNameChars = 120;

export const pinnedFolder = 'pinned';

/** Whose pinned notes stand in prompts. Those of the others are found when their site, app, mode or person comes up. */
const inPrompts: Record<KnowledgeScope, boolean> = {
  global: true,
  space: true,
  agent: true,
  conversation: true,
  website: false,
  app: false,
  mode: false,
  reference: false,
};

export function topFolderOf(scope: KnowledgeScope): string {
  return topFolders[scope];
}

export function scopeFolder(scope: KnowledgeScope, scopeId?: string): string {
  return scope === 'global' ? topFolders.global : `${topFolders[scope]}/${safeSegment(scopeId)}`;
}

export function safeSegment(id = ''): string {
  return id.replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_').replace(/^\.+/, '_') || '_';
}

/** A file that lies directly in a top folder is nobody's, and so the company's. */
export function scopeOfPath(path: string): { scope: KnowledgeScope; scopeId?: string } {
  for (const scope of knowledgeScopes) {
    if (scope === 'global' || !path.startsWith(`${topFolders[scope]}/`)) continue;
    const [scopeId, ...below] = path.slice(topFolders[scope].length + 1).split('/');
    if (below.length > 0) return { scope, scopeId };
  }
  return { scope: 'global' };
}

export function isPinnedPath(path: string): boolean {
  return path.split('/').slice(0, -1).includes(pinnedFolder);
}

/** Why a pin there would change nothing: whoever set it would count on it. */
export function whyIdlePin(path: string): string | undefined {
  const { scope } = scopeOfPath(path);
  return inPrompts[scope] ? undefined : `Not pinned: no prompt shows notes in ${topFolders[scope]}/ by itself.`;
}

/** Where a note lies once it is pinned or unpinned. Pinning takes it out of its topic folder. */
export function pinnedPath(path: string, pinned: boolean): string {
  const parts = path.split('/');
  const { scope, scopeId } = scopeOfPath(path);
  const folders = pinned
    ? [scopeFolder(scope, scopeId), ...(isHomePath(path) ? [homeFolder] : []), pinnedFolder]
    : parts.slice(0, -1).filter((part) => part !== pinnedFolder);
  return [...folders, parts.at(-1)].join('/');
}

export function normalizeScopeId(scope: KnowledgeScope, id: string | undefined): string | undefined {
  if (!id) return undefined;
  return scope === 'website' ? websiteHost(id) : scope === 'app' ? processName(id) : id;
}

/** The bare host of a page's address or a site's name. */
export function websiteHost(text: string): string | undefined {
  const given = text.trim();
  const host = /^[a-z]+:\/\//i.test(given) ? tryParseUrl(given)?.host : given.split(/[/?#]/, 1)[0]?.trim();
  if (!host || /[\\@\s]/.test(host)) return undefined;
  return hostOfAddress(host)?.replace(/^www\d*\./, '') || undefined;
}

export function processName(text: string): string | undefined {
  const name = text
    .replace(/^.*[\\/]/s, '')
    .trim()
    .toLowerCase()
    .replace(/\.(exe|app)$/, '')
    .trim();
  return name && name.length <= maxProcessNameChars ? name : undefined;
}
