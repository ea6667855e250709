import { computed, signal } from '@preact/signals';
import type { Preferences } from '../../../../common/settings/settings.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { preferences, updatePreferences } from '../../data/settings.ts';
import { noRoomForThree } from '../../foundation/layout.ts';
import { canCall } from '../../foundation/link/session.ts';
import { chatPanel, fullPane } from '../../foundation/page-signals.ts';
import { activeChatId } from '../../foundation/routes/router.ts';

type FrameLayout = Partial<Pick<Preferences, 'sidebarOpen' | 'sidebarWidth' | 'workspaceOpen' | 'workspaceWidth'>>;

/** What was changed before the page knew its rights, or by somebody who may not change the PC's preferences. */
const unsaved = signal<FrameLayout>({});

/** Whatever stands at the right of the main view. */
const sideOpen = computed(() => workspaceOpen.value || (activeChatId.value !== null && chatPanel.value !== null));
/** In a narrow window the side pane takes the sidebar's place. */
export const sidebarOpen = computed(
  () => !(noRoomForThree.value && sideOpen.value) && (unsaved.value.sidebarOpen ?? preferences.value.sidebarOpen),
);
export const sidebarWidth = computed(() => unsaved.value.sidebarWidth ?? preferences.value.sidebarWidth);
export const workspaceOpen = computed(() => unsaved.value.workspaceOpen ?? preferences.value.workspaceOpen);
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
  const takesRoom = opens && noRoomForThree.value;
  if (takesRoom) chatPanel.value = null;
  const layout = { sidebarOpen: opens, ...(takesRoom && { workspaceOpen: false }) };
  void runOrNotify(() => saveLayout(layout), 'Could not save');
}

export function toggleWorkspace(): void {
  void runOrNotify(() => saveLayout({ workspaceOpen: !workspaceOpen.value }), 'Could not save');
}
