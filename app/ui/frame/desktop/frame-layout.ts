import { computed, signal } from '@preact/signals';
import type { Preferences } from '../../../../common/settings/settings.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { preferences, updatePreferences } from '../../data/settings.ts';
import { columnsThatFit } from '../../foundation/layout.ts';
import { canCall } from '../../foundation/link/session.ts';
import { chatPanel, fullPane, shrinkCallPanel } from '../../foundation/page-signals.ts';
import { route } from '../../foundation/routes/router.ts';
import { readLocal } from '../../foundation/storage/local-store.ts';

type FrameLayout = Partial<Pick<Preferences, 'sidebarOpen' | 'sidebarWidth' | 'workspaceOpen' | 'workspaceWidth'>>;

/** What was changed before the page knew its rights, or by somebody who may not change the PC's preferences. */
const unsaved = signal<FrameLayout>({});

export const paneFilledKey = 'ot.paneFilled';
/** There are tabs to show beside this view. Until they are read, it is as it was last. */
export const paneFilled = signal(readLocal(paneFilledKey) !== undefined);
const place = () => currentChatId.value ?? route.value.view;
/** Where the person has the side pane open without a tab. It stays there, and does not follow them elsewhere. */
const emptyAt = signal<string>();
export const keepEmptyPane = () => void (emptyAt.value = place());

const detailsOpen = computed(() => currentChatId.value !== null && chatPanel.value !== null);
/** In a narrow window the chat's details take its place, and whatever stands at the right of the view the sidebar's. */
export const workspaceOpen = computed(
  () =>
    !(columnsThatFit.value < 3 && detailsOpen.value) &&
    (paneFilled.value || emptyAt.value === place()) &&
    (unsaved.value.workspaceOpen ?? preferences.value.workspaceOpen),
);
const callBesideChat = computed(() => currentChatId.value !== null && shrinkCallPanel.value !== undefined);
const sidebarFits = computed(
  () =>
    1 + Number(detailsOpen.value) + Number(workspaceOpen.value) + Number(callBesideChat.value) < columnsThatFit.value,
);
export const sidebarOpen = computed(
  () => sidebarFits.value && (unsaved.value.sidebarOpen ?? preferences.value.sidebarOpen),
);
export const sidebarWidth = computed(() => unsaved.value.sidebarWidth ?? preferences.value.sidebarWidth);
export const workspaceWidth = computed(() => unsaved.value.workspaceWidth ?? preferences.value.workspaceWidth);
export const paneFull = computed(() => workspaceOpen.value && fullPane.value);

export async function saveLayout(layout: FrameLayout): Promise<void> {
  const changed = { ...unsaved.value, ...layout };
  const saved = canCall('settings.update') && updatePreferences(changed);
  unsaved.value = saved ? {} : changed;
  await saved;
}

export function toggleSidebar(): void {
  const opens = !sidebarOpen.value;
  const takesRoom = opens && !sidebarFits.value;
  if (takesRoom) makeRoom();
  const layout = { sidebarOpen: opens, ...(takesRoom && !sidebarFits.value && { workspaceOpen: false }) };
  void runOrNotify(() => saveLayout(layout), 'Could not save');
}

export function toggleWorkspace(): void {
  const opens = !workspaceOpen.value;
  if (opens && columnsThatFit.value < 3) makeRoom();
  keepEmptyPane();
  void runOrNotify(() => saveLayout({ workspaceOpen: opens }), 'Could not save');
}

/** What stands at the right of the view for a while gives way to what the person opens. */
function makeRoom(): void {
  chatPanel.value = null;
  shrinkCallPanel.value?.();
}
