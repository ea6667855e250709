import './mobile-shell.css';
import { StatusHost } from '../../controls/notices/status-host.tsx';
import { route } from '../../foundation/routes/router.ts';
import { ViewSlot } from '../view-slot.tsx';
import { phoneView } from '../views.tsx';

/** One column: the list, or a chat pushed over it. */
export function MobileShell() {
  return (
    <main id="main" class="mobile-shell">
      <ViewSlot view={phoneView(route.value)} zone="phone" />
      <StatusHost />
    </main>
  );
}
