import { chatOfSpace, chatSpace } from '../../../../common/records/side-tabs.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { showChatArea } from '../../foundation/chat-area.ts';
import { coarsePointer, compactLayout } from '../../foundation/layout.ts';
import { chatPanel, workspaceSheetOpen } from '../../foundation/page-signals.ts';
import { toggleWorkspace, workspaceOpen } from '../../frame/desktop/frame-layout.ts';
import { frontSpace } from '../pane-space.ts';
import { notesAsk } from './tab-asks.ts';
import { changeSpace, markEarly, putInFront, spaceOfTab, tabIdsOf, tabsOf } from './tab-store.ts';
import { type PaneEntry, type WorkspaceTab, workspaceTabId } from './workspace-tab.ts';

export interface TabPlace {
  /** The space of the tab to replace when absent, else that of the tab in front. */
  space?: string;
  /** The id of a tab that the new one takes the place of. */
  replace?: string;
}

/** Opens the entry as a tab, or goes to the tab that holds it, and brings its pane on screen. */
export function openPane(entry: PaneEntry, { replace, space: wanted }: TabPlace = {}): void {
  const before = replace === undefined ? undefined : spaceOfTab(replace);
  const space = wanted ?? before ?? frontSpace.peek();
  const tab = { ...entry, id: workspaceTabId(entry) };
  const ids = tabIdsOf(space);
  const place = [tab.id, replace].find((id) => id !== undefined && ids.includes(id));
  const kept = tabsOf(space).flatMap((old): WorkspaceTab[] => {
    if (old.id === place) return [tab];
    return old.id === replace ? [] : [old];
  });
  if (before && !ids.includes(replace ?? ''))
    changeSpace(before, { tabs: tabsOf(before).filter(({ id }) => id !== replace) });
  markEarly(space, tab.id);
  putInFront(space, { tabs: place ? kept : [...kept, tab], shown: tab.id });
  revealPane(space);
}

/** The notes of the chat on screen open beside that chat alone: in the next one they would be taken for its own. */
export function openNotes(conversationId: string, place: TabPlace = {}): void {
  const isOnScreen = conversationId === currentChatId.peek();
  if (!coarsePointer.peek()) notesAsk.value = conversationId;
  openPane({ kind: 'notes', conversationId }, isOnScreen ? { ...place, space: chatSpace(conversationId) } : place);
}

/** The agent's own browser, live; beside the tab in front unless a space is given. */
export function openAgentBrowser(agentId: string, space?: string): void {
  openPane({ kind: 'agent', agentId }, { space });
}

/** A media tab learns its name and its kind once the file is read. */
export function nameMediaTab(id: string, name: string, space: string, video: boolean): void {
  const tab = tabsOf(space).find((one) => one.id === id);
  if (tab?.kind !== 'media' || (tab.name === name && Boolean(tab.video) === video)) return;
  const { video: _, ...fields } = tab;
  const renamed = { ...fields, name, ...(video && { video }) };
  changeSpace(space, { tabs: tabsOf(space).map((one) => (one === tab ? renamed : one)) });
}

export function revealPane(space: string): void {
  if (!compactLayout.peek()) {
    if (!workspaceOpen.peek()) toggleWorkspace();
    return;
  }
  // On a phone the details lie over everything else.
  chatPanel.value = null;
  const chatId = chatOfSpace(space) ?? currentChatId.peek();
  if (chatId) showChatArea(chatId, true);
  else workspaceSheetOpen.value = true;
}
