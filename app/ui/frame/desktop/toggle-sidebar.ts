import { computed, signal } from '@preact/signals';
import type { Preferences } from '../../../../common/settings/settings.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { preferences, updatePreferences } from '../../data/settings.ts';
import { canCall } from '../../foundation/link/session.ts';

type SidebarLayout = Partial<Pick<Preferences, 'sidebarOpen' | 'sidebarWidth'>>;

/** The layout of somebody who may not change the PC's preferences lasts as long as the page. */
const unsaved = signal<SidebarLayout>({});

export const sidebarOpen = computed(() => unsaved.value.sidebarOpen ?? preferences.value.sidebarOpen);
export const sidebarWidth = computed(() => unsaved.value.sidebarWidth ?? preferences.value.sidebarWidth);

export async function saveSidebar(layout: SidebarLayout): Promise<void> {
  if (canCall('settings.update')) await updatePreferences(layout);
  else unsaved.value = { ...unsaved.value, ...layout };
}

export function toggleSidebar(): void {
  void runOrNotify(() => saveSidebar({ sidebarOpen: !sidebarOpen.value }), 'Could not save');
}
