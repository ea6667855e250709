import { Button } from '../controls/button.tsx';
import { Centered } from '../controls/empty-state.tsx';
import { ErrorBoundary } from '../controls/error-boundary.tsx';
import { lazyView } from '../controls/lazy.tsx';
import { ContextMenuHost } from '../controls/menus/context-menu-host.tsx';
import { phoneHostPort } from '../foundation/hosts.ts';
import { isSignedIn } from '../foundation/link/page-key.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { session } from '../foundation/link/session.ts';
import { isPcWindow } from '../foundation/platform.ts';
import { AppFrame } from './app-frame.tsx';
import { repairState } from './repair/repair-state.ts';

const RepairScreen = lazyView(async () => (await import('./repair/repair-screen.tsx')).RepairScreen);
const AccessScreen = lazyView(async () => (await import('./access-screen.tsx')).AccessScreen);

export function AppRoot() {
  return (
    <ErrorBoundary fallback={(retry) => <RootFailure retry={retry} />}>
      <ScreenChoice />
      <ContextMenuHost />
    </ErrorBoundary>
  );
}

function ScreenChoice() {
  if (repairState.value?.active) return <RepairScreen state={repairState.value} />;
  const refused = rpc.refused.value;
  if (refused === 4403) return <AccessScreen removed />;
  // A paired device keeps its data on screen under a notice; the PC's own browser needs the new start's address.
  const paired = session.value !== null && session.value.kind !== 'owner';
  const shutOut = !isPcWindow && !phoneHostPort && (!isSignedIn.value || (refused !== null && !paired));
  return shutOut ? <AccessScreen removed={false} /> : <AppFrame />;
}

function RootFailure({ retry }: { retry(): void }) {
  return (
    <Centered>
      <p role="alert">Something went wrong.</p>
      <Button onClick={retry}>Reload view</Button>
    </Centered>
  );
}
