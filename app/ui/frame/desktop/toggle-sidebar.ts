import { toastError } from '../../controls/notices/toasts.ts';
import { preferences, updatePreferences } from '../../data/settings.ts';

export function toggleSidebar(): void {
  updatePreferences({ sidebarOpen: !preferences.value.sidebarOpen }).catch((error) =>
    toastError(error, 'Could not save'),
  );
}
