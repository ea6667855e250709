import { signal } from '@preact/signals';
import { compareChatRecency } from '../../../../../common/chats/chat-list-rules.ts';
import type { Sent } from '../../../../../common/methods/methods.ts';
import { chatSpace, type PaneTarget, type StoredTab } from '../../../../../common/records/side-tabs.ts';
import type { MenuSection } from '../../../controls/menus/menu-sections.ts';
import { runOrNotify, showToast, toastError } from '../../../controls/notices/toasts.ts';
import { type Chat, chatList } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { deviceList } from '../../../data/devices.ts';
import { chatNames, deviceNames } from '../../../data/namesakes.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { movePathTab } from '../../contents/open-tabs.ts';
import { sendPageToChat } from '../../pointing/send-page.ts';
import { openLinkedWebsite } from '../../tabs/open-website.ts';
import { storedTab } from '../../tabs/stored-tabs.ts';
import { shownTab } from '../../tabs/tab-store.ts';
import { tabAddress } from '../../tabs/tab-titles.ts';
import type { PanelTab, WorkspaceTab } from '../../tabs/workspace-tab.ts';
import { isHere } from '../../websites/websites-here.ts';
import { paneTargets } from './pane-targets.ts';

export const shareMenuNames = ['Open on', 'Share with', 'Share in chat'] as const;
const mostChats = 6;

/** Who sees which tab live, by its id, as the runtime last said. */
const paneShares = signal<Readonly<Record<string, readonly string[]>>>({});

export type ShareMenuName = (typeof shareMenuNames)[number];

/** The ways to give others the shown tab. One without sections does not apply to it. */
export function shareMenus(space: string): Record<ShareMenuName, MenuSection[]> {
  const tab = shownTab(space);
  const targets = paneTargets.items.value;
  return {
    'Open on': openOnSections(tab, targets, space),
    'Share with': shareWithSections(shareEntryOf(tab), targets),
    'Share in chat': shareInChatSections(
      tab ? tabAddress(tab) : '',
      space,
      chatList.value,
      isHere(tab) ? () => sendPageToChat(tab) : undefined,
    ),
  };
}

/** Before the menu opens, it learns what others have changed. */
export async function prepareShareMenu(name: ShareMenuName, space: string): Promise<void> {
  const entry = shareEntryOf(shownTab(space));
  if (name === 'Share with' && entry) await refreshShares(entry);
}

type TargetPc = PaneTarget['pcs'][number];

/** The PCs that the tab can be opened on; nothing when it is on the only one. */
function openOnSections(tab: WorkspaceTab | undefined, targets: readonly PaneTarget[], space: string): MenuSection[] {
  const entry = shareEntryOf(tab);
  if (!tab || !entry || !canCall('pane.open')) return [];
  const thisPc = targets.find(({ me }) => me)?.pcs.find(({ self }) => self)?.id;
  const home = tabPc(entry, thisPc);
  const sections = targets
    .filter(({ pcs }) => pcs.length > 0)
    .map((target) => {
      const names = deviceNames(target.pcs.map((pc) => deviceList.items.value.find(({ id }) => id === pc.id) ?? pc));
      const items = target.pcs.map((pc) => ({
        label: names.get(pc.id) ?? pc.name,
        hint: pc.self ? pcText('This PC') : pc.online ? undefined : 'Offline',
        checked: pc.id === home,
        onSelect: () => pc.id !== home && openOn(tab, entry, { target, pc, space }),
      }));
      return { title: target.me ? 'My PCs' : target.name, items };
    });
  return sections.every(({ items }) => items.every(({ checked }) => checked)) ? [] : sections;
}

async function openOn(
  tab: WorkspaceTab,
  entry: StoredTab,
  { target, pc, space }: { target: PaneTarget; pc: TargetPc; space: string },
): Promise<void> {
  if (target.me && isPathTab(tab)) {
    movePathTab(tab, pc.self ? undefined : pc.id, space);
    return;
  }
  try {
    await rpc.call('pane.open', { person: target.id, pc: pc.id, entry });
    showToast({ title: `Opened on ${pc.name}` }, 2000);
  } catch (error) {
    toastError(error, `${pc.name} could not open that tab`);
  }
}

function isPathTab(tab: WorkspaceTab): tab is PanelTab<'file' | 'folder' | 'media'> {
  return tab.kind === 'file' || tab.kind === 'folder' || (tab.kind === 'media' && tab.path !== undefined);
}

/** `sendPage` puts the page into the open chat's message; below it, the chats beside which it can be opened as a tab. */
function shareInChatSections(
  url: string,
  space: string,
  chats: readonly Chat[],
  sendPage?: () => unknown,
): MenuSection[] {
  if (!url) return [];
  const recent = recentChats(chats, space);
  const names = chatNames(recent);
  const items = recent.map((chat) => ({
    label: names.get(chat.id) ?? '',
    onSelect: () => openInChatArea(url, chat),
  }));
  const sections = [
    { items: sendPage ? [{ label: 'Add page to message', onSelect: sendPage }] : [] },
    { title: 'Open as a tab in', items },
  ];
  return sections.filter((section) => section.items.length > 0);
}

function recentChats(chats: readonly Chat[], space: string): Chat[] {
  return chats
    .filter(({ id, archivedAt, settings, task }) => {
      const isListed = !archivedAt && !settings.system && !settings.hiddenFromList && !task;
      return isListed && chatSpace(id) !== space;
    })
    .sort(compareChatRecency)
    .slice(0, mostChats);
}

async function openInChatArea(url: string, chat: Chat): Promise<void> {
  await runOrNotify(() => {
    openLinkedWebsite(url, chatSpace(chat.id));
    showToast({ title: `Shared in ${chatTitle(chat)}` }, 2000);
  }, 'Could not share that page');
}

type ShareChange = Omit<Sent<'pane.share'>, 'entry'>;

/** The people who can see the tab live; nothing for a tab that shows the same for everyone. */
function shareWithSections(entry: StoredTab | undefined, targets: readonly PaneTarget[]): MenuSection[] {
  const others = targets.filter(({ me }) => !me);
  if (!entry || shareKey(entry) === undefined || others.length === 0 || !canCall('pane.share')) return [];
  const known = paneShares.value[entry.id];
  const shared = known ?? [];
  const isShared = ({ id }: PaneTarget) => shared.includes(id);
  const change = (to: ShareChange) => changeShares(entry, to, targets);
  const people = others.map((person) => ({
    label: person.name,
    checked: isShared(person),
    onSelect: () => change({ [isShared(person) ? 'remove' : 'add']: [person.id] }),
  }));
  const everyone = {
    label: 'Everyone',
    checked: others.every(isShared),
    onSelect: () => change({ add: others.map(({ id }) => id) }),
  };
  const stop = { label: 'Stop sharing', disabled: known?.length === 0, onSelect: () => change({ people: [] }) };
  return [{ items: [...people, everyone] }, { items: [stop] }];
}

/** What somebody changed elsewhere. */
async function refreshShares(entry: StoredTab): Promise<void> {
  if (shareKey(entry) === undefined || !canCall('pane.share')) return;
  await rpc.call('pane.share', { entry }).then(
    ({ people }) => noteShares(entry, people),
    () => {},
  );
}

async function changeShares(entry: StoredTab, change: ShareChange, targets: readonly PaneTarget[]): Promise<void> {
  try {
    const { people } = await rpc.call('pane.share', { entry, ...change });
    noteShares(entry, people);
    const names = people.map((id) => targets.find((target) => target.id === id)?.name ?? id);
    showToast({ title: names.length > 0 ? `Shared with ${names.join(', ')}` : 'Stopped sharing' }, 2000);
  } catch (error) {
    toastError(error, 'Could not share that tab');
  }
}

function noteShares({ id }: StoredTab, people: readonly string[]): void {
  paneShares.value = { ...paneShares.peek(), [id]: people };
}

/** A tab as other panes are given it; nothing for an empty one. */
function shareEntryOf(tab: WorkspaceTab | undefined): StoredTab | undefined {
  const entry = tab && storedTab(tab);
  // The layout may be a page behind.
  return isHere(tab) && entry ? { ...entry, url: tabAddress(tab) } : entry;
}

/** Nothing for a tab that shows the same for everyone. */
function shareKey({ id, panel, tab, agentId, path }: StoredTab): string | undefined {
  if (panel === undefined) return id.startsWith('web-') ? id : undefined;
  if (panel === 'remote') return String(tab);
  if (panel === 'agent') return `agent:${agentId}`;
  return isPathEntry({ panel, path }) ? `path:${path}` : undefined;
}

function isPathEntry({ panel = '', path }: Partial<StoredTab>): boolean {
  return ['file', 'folder', 'media'].includes(panel) && typeof path === 'string';
}

/** The PC that the tab's website or file is on; nothing for what lies on none in particular. */
function tabPc(entry: StoredTab, thisPc: string | undefined): string | undefined {
  const { panel, device } = entry;
  if (panel === undefined) return thisPc;
  if (panel !== 'remote' && !isPathEntry(entry)) return undefined;
  return typeof device === 'string' ? device : thisPc;
}
