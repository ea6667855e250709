import { chatOfSpace, chatSpace, GLOBAL_SPACE } from '../../../../common/records/side-tabs.ts';
import { chatAreaOpen, showChatArea } from '../../foundation/chat-area.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { chatPanel, workspaceSheetOpen } from '../../foundation/page-signals.ts';
import { activeChatId } from '../../foundation/routes/router.ts';
import { toggleWorkspace, workspaceOpen } from '../../frame/desktop/frame-layout.ts';
import { changeSpace, markEarly, spaceOfTab, tabIdsOf, tabsOf } from './tab-store.ts';
import { type PaneEntry, type WorkspaceTab, workspaceTabId } from './workspace-tab.ts';

export interface TabPlace {
  /** The space of the tab to replace when absent, else that of the pane in front. */
  space?: string;
  /** The id of a tab that the new one takes the place of. */
  replace?: string;
}

/** Opens the entry as a tab, or goes to the tab that holds it, and brings its pane on screen. */
export function openPane(entry: PaneEntry, { replace, space: wanted }: TabPlace = {}): void {
  const space = wanted ?? (replace === undefined ? undefined : spaceOfTab(replace)) ?? currentSpace();
  const tab = { ...entry, id: workspaceTabId(entry) };
  const ids = tabIdsOf(space);
  const place = [tab.id, replace].find((id) => id !== undefined && ids.includes(id));
  const kept = tabsOf(space).flatMap((old): WorkspaceTab[] => {
    if (old.id === place) return [tab];
    return old.id === replace ? [] : [old];
  });
  markEarly(space, tab.id);
  changeSpace(space, { tabs: place ? kept : [...kept, tab], shown: tab.id });
  revealPane(space);
}

export function openNotes(conversationId: string, space = chatSpace(conversationId)): void {
  openPane({ kind: 'notes', conversationId }, { space });
}

/** The agent's own browser, live; in the pane in front unless a space is given. */
export function openAgentBrowser(agentId: string, space?: string): void {
  openPane({ kind: 'agent', agentId }, { space });
}

/** A media tab learns its name and its kind once the file is read. */
export function renameMedia(id: string, name: string, space: string, video: boolean): void {
  const tab = tabsOf(space).find((one) => one.id === id);
  if (tab?.kind !== 'media' || (tab.name === name && Boolean(tab.video) === video)) return;
  const { video: _, ...fields } = tab;
  const renamed = { ...fields, name, ...(video && { video }) };
  changeSpace(space, { tabs: tabsOf(space).map((one) => (one === tab ? renamed : one)) });
}

function currentSpace(): string {
  const chatId = activeChatId.peek();
  return chatId && chatAreaOpen.peek() && !workspaceSheetOpen.peek() ? chatSpace(chatId) : GLOBAL_SPACE;
}

export function revealPane(space: string): void {
  const chatId = chatOfSpace(space);
  if (chatId) showChatArea(chatId, true);
  // On a phone the details lie over everything else.
  if (compactLayout.peek()) chatPanel.value = null;
  if (space !== GLOBAL_SPACE) return;
  if (compactLayout.peek()) workspaceSheetOpen.value = true;
  else if (!workspaceOpen.peek()) toggleWorkspace();
}
