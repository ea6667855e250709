import { pathBaseName } from '../../../../common/paths/pc-path.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { hostOf } from '../../../../common/web-address.ts';
import type { IconName } from '../../controls/icon-names.ts';
import { visibleName } from '../../conversation/attachments/file-chip.tsx';
import { chatsById } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { agentRecords, authorName } from '../../data/organisation.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { websiteOf } from '../websites/websites-here.ts';
import type { PanelTab, WorkspaceTab } from './workspace-tab.ts';

const kinds: Record<WorkspaceTab['kind'], [label: string, icon: IconName]> = {
  new: ['New tab', 'globe'],
  website: ['Website', 'globe'],
  remote: ['Website', 'globe'],
  link: ['Website', 'globe'],
  tasks: ['Tasks', 'list-checks'],
  agent: ['Browser', 'browsers'],
  notes: ['Notes', 'file-text'],
  media: ['Media', 'image'],
  video: ['Video', 'play'],
  screen: ['Screen', 'monitor'],
  file: ['File', 'file'],
  folder: ['Folder', 'folder'],
  page: ['Page', 'app-window'],
};

const maxTitle = 300;

const kindOf = (tab: WorkspaceTab) => kinds[tab.kind === 'media' && tab.video ? 'video' : tab.kind];

export function tabKindTitle(tab: WorkspaceTab): string {
  return kindOf(tab)[0];
}

export function tabKindIcon(tab: WorkspaceTab): IconName {
  return kindOf(tab)[1];
}

/** What stands in small type beside a title: of a file its folder, for others may be called like it. */
export function tabHost(tab: WorkspaceTab): string {
  if (tab.kind === 'remote' || tab.kind === 'link') return hostOf(tabAddress(tab));
  return /[^\\/]+(?=[\\/][^\\/]+$)/.exec(pathOf(tab))?.[0] ?? tabKindTitle(tab);
}

const pathOf = (tab: WorkspaceTab) => visibleName(('path' in tab && tab.path) || '');

export function tabTitle(tab: WorkspaceTab): string {
  return visibleName(cutText(paneTabTitle(tab) || tabHost(tab) || tabAddress(tab), maxTitle)) || 'New tab';
}

export function tabAddress(tab: WorkspaceTab): string {
  if (tab.kind === 'link') return tab.url;
  return tab.kind === 'remote' ? (websiteOf(tab)?.url ?? tab.url) : '';
}

export function tabTooltip(tab: WorkspaceTab): string {
  const page = websiteOf(tab);
  const opener = page?.opener && `Opened by ${page.opener.agentName}`;
  const preview = page?.transient && "Preview – the agent's next page replaces it; double-click to keep";
  return [tabTitle(tab), tabAddress(tab) || pathOf(tab), opener, preview].filter(Boolean).join('\n');
}

export function agentNameOf({ agentId, name }: PanelTab<'agent'>): string {
  return (!agentRecords.get(agentId) && name) || authorName(agentId);
}

function paneTabTitle(tab: WorkspaceTab): string | undefined {
  switch (tab.kind) {
    case 'agent':
      return `${agentNameOf(tab)}'s browser`;
    case 'notes':
    case 'video': {
      const chat = chatsById.get(tab.conversationId);
      return chat ? chatTitle(chat) : 'Chat';
    }
    case 'media':
      return tab.name || (tab.path && pathBaseName(tab.path)) || (tab.fileId && 'File');
    case 'file':
    case 'folder':
      return pathBaseName(tab.path) || tab.path;
    case 'page':
      return tab.name;
    case 'remote':
      return websiteOf(tab)?.title || tab.title;
    case 'screen':
      return pcText('This PC');
    default:
      return undefined;
  }
}
