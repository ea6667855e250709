import { useEffect, useState } from 'preact/hooks';
import { errorText } from '../../../../../common/errors.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { sectionOf } from '../../../controls/menus/menu-sections.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { ListState } from '../../list-state.tsx';
import { gitHubView, readGitHub, showGitHubCode, signOutOfGitHub, startGitHubSignIn } from './github-sign-in.ts';

const pollMs = 3000;

export function GitHubSection() {
  const view = gitHubView.value;
  const state = view?.state;
  const [busy, run] = useBusyAction();
  const [failure, setFailure] = useState<string>();
  const maySignIn = canCall('github.signIn');

  useEffect(() => {
    const read = () => void readGitHub().catch((error) => setFailure(errorText(error)));
    read();
    if (state !== 'waiting') return undefined;
    const timer = setInterval(read, pollMs);
    return () => clearInterval(timer);
  }, [state === 'waiting']);

  if (!view)
    return (
      <SettingsGroup title="GitHub">
        <ListState loading error={failure} />
      </SettingsGroup>
    );
  const leave = (label: string) => () => [
    sectionOf([maySignIn && { label, danger: true, onSelect: () => run(signOutOfGitHub) }]),
  ];
  return (
    <SettingsGroup title="GitHub">
      {view.state === 'signed-in' && (
        <SettingsRow
          label={`Signed in as @${view.login}`}
          hint="Used by the GitHub app, skill installs and your agents"
          menu={leave('Sign out')}
        >
          {maySignIn && (
            <Button variant="ghost" busy={busy} onClick={() => run(signOutOfGitHub)}>
              Sign out
            </Button>
          )}
        </SettingsRow>
      )}
      {view.state === 'waiting' && (
        <SettingsRow
          label={
            <>
              Enter <code>{view.userCode}</code> on GitHub
            </>
          }
          hint="The code is copied – waiting for GitHub…"
          menu={leave('Cancel')}
        >
          {maySignIn && (
            <Button variant="ghost" busy={busy} onClick={() => run(signOutOfGitHub)}>
              Cancel
            </Button>
          )}
          <Button onClick={showGitHubCode}>Open GitHub</Button>
        </SettingsRow>
      )}
      {view.state === 'signed-out' && (
        <SettingsRow
          label="GitHub"
          hint={
            view.error ??
            'Sign in once – Tamsel and your agents can then work with your repositories, issues and pull requests'
          }
        >
          {maySignIn && !view.noApp && (
            <Button busy={busy} onClick={() => run(startGitHubSignIn, 'GitHub sign-in did not start')}>
              Sign in
            </Button>
          )}
        </SettingsRow>
      )}
    </SettingsGroup>
  );
}
