import { Button } from '../controls/button.tsx';
import { Centered } from '../controls/empty-state.tsx';
import { ErrorBoundary } from '../controls/error-boundary.tsx';
import { ContextMenuHost } from '../controls/menus/context-menu-host.tsx';
import { rpc } from '../foundation/link/rpc.ts';
import { token } from '../foundation/link/token.ts';
import { AccessScreen } from './access-screen.tsx';
import { AppFrame } from './app-frame.tsx';

export function AppRoot() {
  return (
    <ErrorBoundary fallback={(retry) => <RootFailure retry={retry} />}>
      <ScreenChoice />
      <ContextMenuHost />
    </ErrorBoundary>
  );
}

function ScreenChoice() {
  const refused = rpc.refused.value;
  return refused || !token.value ? <AccessScreen removed={refused === 4403} /> : <AppFrame />;
}

function RootFailure({ retry }: { retry(): void }) {
  return (
    <Centered>
      <p role="alert">Something went wrong.</p>
      <Button onClick={retry}>Reload view</Button>
    </Centered>
  );
}
