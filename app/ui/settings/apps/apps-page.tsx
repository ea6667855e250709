import { useState } from 'preact/hooks';
import { appCatalogue } from '../../../../common/connectors/app-catalogue.ts';
import { transports } from '../../../../common/connectors/transports.ts';
import type { ConnectedApp } from '../../../../common/records/connected-app.ts';
import { tryParseUrl } from '../../../../common/web-hosts.ts';
import { Button } from '../../controls/button.tsx';
import { useList } from '../../controls/hooks/use-list.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { appList } from '../../data/lists.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { askManager } from '../../tasks/ask-manager.ts';
import { ListState } from '../list-state.tsx';
import { AddAppSection } from './add/add-app-section.tsx';
import { saveAppSecret } from './add/add-servers.ts';
import { changeMailPassword } from './add/mailbox.ts';
import { AppRow } from './app-row.tsx';
import { toolCount } from './app-texts.ts';
import { GitHubSection } from './github/github-section.tsx';
import { NewMailDialog } from './new-mail-dialog.tsx';
import { TokenDialog, type TokenTarget } from './token-dialog.tsx';

export function AppsPage() {
  const { data: apps, error, loading } = useList(appList);
  const [toolsOf, setToolsOf] = useState<string>();
  const [newMailOf, setNewMailOf] = useState<string>();
  const [token, setToken] = useState<TokenTarget>();
  const withAi = (
    <Button variant="ghost" icon="sparkle" onClick={() => askManager('Connect an app: ')}>
      Set up with AI
    </Button>
  );
  return (
    <>
      <SettingsGroup id="settings-apps" title="Connected" actions={withAi}>
        <ListState loading={loading} error={error} empty={apps.length === 0}>
          No apps connected yet
        </ListState>
        {!error &&
          apps.map((app) => (
            <AppRow
              key={app.id}
              app={app}
              onShowTools={() => setToolsOf(app.id)}
              onGiveKey={() => setToken(tokenTarget(app))}
              onNewMail={() => setNewMailOf(app.id)}
            />
          ))}
      </SettingsGroup>
      {canCall('github.status') && <GitHubSection />}
      {canCall('apps.add') && !loading && !error && <AddAppSection onToken={setToken} />}
      <AppToolsDialog app={apps.find(({ id }) => id === toolsOf)} onClose={() => setToolsOf(undefined)} />
      <NewMailDialog app={apps.find(({ id }) => id === newMailOf)} onClose={() => setNewMailOf(undefined)} />
      <TokenDialog target={token} onClose={() => setToken(undefined)} />
    </>
  );
}

function tokenTarget(app: ConnectedApp): TokenTarget {
  const { id, name, transport, address } = app;
  if (transports[transport].password) {
    return { name, label: 'Password', connect: (password) => changeMailPassword(app, password) };
  }
  return {
    name,
    hint: appCatalogue.find(({ url }) => tryParseUrl(url)?.host === address)?.tokenHint,
    async connect(token) {
      const secretId = await saveAppSecret(name, 'token', token, 'token');
      await rpc.call('apps.setToken', { id, name, transport, secretId });
    },
  };
}

function AppToolsDialog({ app, onClose }: { app: ConnectedApp | undefined; onClose(): void }) {
  return (
    <Dialog open={app !== undefined} width={520} title={app && `${app.name}: ${toolCount(app)}`} onClose={onClose}>
      {app && <ToolList app={app} />}
      <DialogActions>
        <Button large variant="primary" autofocus onClick={onClose}>
          Done
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/** Only the first titles come with the record. */
function ToolList({ app: { tools, toolNames } }: { app: ConnectedApp }) {
  const more = tools - toolNames.length;
  return (
    <ul class="stack">
      {toolNames.map((title, index) => (
        <li key={index} class="ellipsis" title={title}>
          {title}
        </li>
      ))}
      {toolNames.length === 0 && <li class="muted">The app lists its tools once it is connected</li>}
      {toolNames.length > 0 && more > 0 && <li class="muted">and {more} more</li>}
    </ul>
  );
}
