import { remoteTabId } from '../../../../common/records/side-tabs.ts';

/** What a tab can hold. A `device` is another PC. */
export type PaneEntry =
  | { kind: 'tasks' }
  | { kind: 'notes'; conversationId: string }
  | { kind: 'video'; conversationId: string; fileId?: string }
  // With neither a file nor a path it is the media library.
  | { kind: 'media'; fileId?: string; path?: string; device?: string; name?: string; video?: true }
  | { kind: 'file'; path: string; device?: string }
  | { kind: 'folder'; path: string; device?: string }
  // Of an agent that lives on another PC, only the tab tells the name.
  | { kind: 'agent'; agentId: string; device?: string; name?: string }
  | { kind: 'page'; name: string }
  | { kind: 'remote'; device: string; tab: string; url: string; title?: string }
  // A page that somebody else put here. It is no website before somebody presses it.
  | { kind: 'link'; link: string; url: string }
  | { kind: 'screen' };

export type PanelKind = PaneEntry['kind'];

export type PanelTab<Kind extends PanelKind = PanelKind> = Extract<PaneEntry, { kind: Kind }> & TabMark;

interface TabMark {
  id: string;
  /** The agent or colleague that opened it, and when they last did. */
  by?: { id: string; name: string; at?: number };
}

/** A new tab waits for what it is to become; a website is a tab of the desktop's own browser. */
export type WorkspaceTab = PanelTab | ({ kind: 'new' | 'website' } & TabMark);

export function isPanelTab(tab: WorkspaceTab): tab is PanelTab {
  return tab.kind !== 'new' && tab.kind !== 'website';
}

/** The id follows from the fields, so one thing is open at most once in a space. */
export function workspaceTabId(entry: PaneEntry): string {
  switch (entry.kind) {
    case 'tasks':
    case 'screen':
      return entry.kind;
    case 'notes':
    case 'video':
      return `${entry.kind}:${entry.conversationId}`;
    case 'media':
      if (entry.fileId) return `media:${entry.fileId}`;
      return entry.path ? pathTabId(entry) : 'media';
    case 'file':
    case 'folder':
      return pathTabId(entry);
    case 'agent':
      return `agent:${entry.agentId}`;
    case 'link':
      return `link:${entry.link}`;
    case 'page':
      return `page:${entry.name}`;
    case 'remote':
      return remoteTabId(entry.device, entry.tab);
  }
}

function pathTabId({ kind, device, path }: { kind: string; device?: string; path?: string }): string {
  return `${kind}${device ? `@${device}` : ''}:${path}`;
}
