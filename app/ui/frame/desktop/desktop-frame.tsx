import './desktop-frame.css';
import { defaultPreferences, sidebarWidthRange } from '../../../../common/settings/defaults.ts';
import { classes } from '../../controls/classes.ts';
import { StatusHost } from '../../controls/notices/status-host.tsx';
import { preferences } from '../../data/settings.ts';
import { route } from '../../foundation/routes/router.ts';
import { ViewSlot } from '../view-slot.tsx';
import { mainView, sidebarView } from '../views.tsx';
import { Rail } from './rail.tsx';

export function DesktopFrame() {
  const { sidebarOpen, sidebarWidth } = preferences.value;
  const { min, max } = sidebarWidthRange;
  const width = Math.min(max, Math.max(min, sidebarWidth || defaultPreferences.sidebarWidth));
  return (
    <div class={classes('app-frame', !sidebarOpen && 'sidebar-closed')} style={{ '--sidebar-width': `${width}px` }}>
      <Rail />
      {sidebarOpen && (
        <aside aria-label="Sidebar">
          <ViewSlot view={sidebarView(route.value)} zone="side" />
        </aside>
      )}
      <main id="main">
        <ViewSlot view={mainView(route.value)} zone="main" />
        <StatusHost />
      </main>
    </div>
  );
}
