import { useState } from 'preact/hooks';
import { appCatalogue } from '../../../../common/connectors/app-catalogue.ts';
import type { LaterMailboxField } from '../../../../common/connectors/mailbox-settings.ts';
import {
  type ConnectorFileKind,
  type ConnectorTransport,
  transports,
} from '../../../../common/connectors/transports.ts';
import type { ConnectedApp, ConnectorProblem } from '../../../../common/records/connected-app.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { tryParseUrl } from '../../../../common/web-hosts.ts';
import { Button, IconButton } from '../../controls/button.tsx';
import { Switch } from '../../controls/choices/switch.tsx';
import { classes } from '../../controls/classes.ts';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useList } from '../../controls/hooks/use-list.ts';
import type { IconName } from '../../controls/icon-names.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { Menu } from '../../controls/menus/menu.tsx';
import { type MenuSection, sectionOf } from '../../controls/menus/menu-sections.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { useOnThisPc } from '../../data/company-pcs.ts';
import { appList, appProblemList } from '../../data/lists.ts';
import { agentRecords } from '../../data/organisation.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isOnPc, openOutside } from '../../foundation/platform.ts';
import { canOpenOnPc, openOnPc } from '../../pane/websites/open-on-pc.ts';
import { askManager } from '../../tasks/ask-manager.ts';
import { ListState } from '../list-state.tsx';
import { openDataEntry } from '../open-data-entry.ts';
import { AddAppSection } from './add/add-app-section.tsx';
import { saveAppSecret } from './add/add-servers.ts';
import { changeMailbox } from './add/mailbox.ts';
import { GitHubSection } from './github/github-section.tsx';
import { MailServersDialog } from './mail-servers-dialog.tsx';
import { NewMailDialog } from './new-mail-dialog.tsx';
import { TokenDialog, type TokenTarget } from './token-dialog.tsx';

const statusWords: Record<ConnectedApp['status'], string> = {
  ok: 'Connected',
  connecting: 'Connecting…',
  waiting: 'Waiting for the sign-in in your browser',
  signin: 'Needs a sign-in',
  error: 'Not connected',
  off: 'Off',
};

const icons: Record<ConnectorTransport, IconName> = {
  http: 'plugs',
  stdio: 'terminal-window',
  mail: 'envelope-simple',
};

const actionLabels: Record<AppAction, string> = {
  test: 'Test',
  connect: 'Connect again',
  page: 'Sign-in page',
  allow: 'Allow…',
};

export function AppsPage() {
  const { data: apps, error, loading } = useList(appList);
  const [toolsOf, setToolsOf] = useState<string>();
  const [newMailOf, setNewMailOf] = useState<string>();
  const [serversOf, setServersOf] = useState<string>();
  const [token, setToken] = useState<TokenTarget>();
  const onThisPc = useOnThisPc();
  const withAi = (
    <Button variant="ghost" icon="sparkle" onClick={() => askManager('Connect an app: ')}>
      Set up with AI
    </Button>
  );
  return (
    <>
      <SettingsGroup id="settings-apps" title={`Connected${onThisPc}`} actions={withAi}>
        <ListState loading={loading} error={error} empty={apps.length === 0}>
          No apps connected yet
        </ListState>
        {appProblemList.use().map((problem) => (
          <ProblemRow key={problem.id} {...problem} />
        ))}
        {!error &&
          apps.map((app) => (
            <AppRow
              key={app.id}
              app={app}
              onShowTools={() => setToolsOf(app.id)}
              onGiveKey={() => setToken(tokenTarget(app))}
              onNewMail={() => setNewMailOf(app.id)}
              onServers={() => setServersOf(app.id)}
            />
          ))}
      </SettingsGroup>
      {canCall('github.status') && <GitHubSection />}
      {canCall('apps.add') && !loading && !error && <AddAppSection onToken={setToken} />}
      <AppToolsDialog app={apps.find(({ id }) => id === toolsOf)} onClose={() => setToolsOf(undefined)} />
      <NewMailDialog app={apps.find(({ id }) => id === newMailOf)} onClose={() => setNewMailOf(undefined)} />
      <MailServersDialog app={apps.find(({ id }) => id === serversOf)} onClose={() => setServersOf(undefined)} />
      <TokenDialog target={token} onClose={() => setToken(undefined)} />
    </>
  );
}

/** Until it is mended, no app can be changed or connected again. */
function ProblemRow({ file, text }: ConnectorProblem) {
  return (
    <SettingsRow icon="warning-circle" label="Needs correcting" hint={text}>
      {mayOpenFiles() && <Button onClick={() => openAppFile(file)}>Open {file}.json</Button>}
    </SettingsRow>
  );
}

function mayOpenFiles(): boolean {
  return canCall('files.writePath') && canCall('system.root');
}

function openAppFile(file: ConnectorFileKind): Promise<void> {
  return openDataEntry(`connectors/${file}.json`);
}

function tokenTarget(app: ConnectedApp): TokenTarget {
  const { id, name, transport, address } = app;
  if (transports[transport].password) {
    return { name, label: 'Password', connect: (password) => changeMailbox.password(app, password) };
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

interface AppRowProps {
  app: ConnectedApp;
  onShowTools(): void;
  onGiveKey(): void;
  onNewMail(): void;
  onServers(): void;
}

function AppRow({ app, onShowTools, onGiveKey, onNewMail, onServers }: AppRowProps) {
  const [busy, run] = useBusyAction();
  const { button, popover } = usePopover();
  const { id, name, transport, address, status, signInUrl, waits, full } = app;
  const target = { id, name, transport };
  const { file, wakes, password } = transports[transport];
  const mayRemove = canCall('apps.remove') && (file === 'mcp' || canCall('files.writePath'));
  const mayChangePassword = password && canCall('files.writePath') && canCall('secrets.save');
  const mayChooseAgent = wakes && canCall('files.writePath') && canCall('system.root');
  const isRefused = mayChangePassword && status === 'signin' && !waits;
  // The sign-in returns to the PC, so it is of no use in the browser of another device.
  const elsewhere = status === 'waiting' && !isOnPc && !canOpenOnPc();
  const action = elsewhere ? undefined : appAction(app);

  async function act(): Promise<void> {
    if (action === 'page') return canOpenOnPc() ? openOnPc(signInUrl ?? '') : openOutside(signInUrl ?? '');
    if (
      waits &&
      !(await confirmDialog({ title: `Allow ${name}?`, body: waits.asks, confirmLabel: 'Allow', careful: true }))
    )
      return;
    const tried = await rpc.call('apps.reconnect', { ...target, allow: waits?.key });
    if (action === 'test' && tried.status === 'ok') showToast({ title: `${name} works`, body: toolCount(tried) });
    await appList.reload();
  }

  async function setEnabled(enabled: boolean): Promise<void> {
    await run(() => rpc.call('apps.setEnabled', { ...target, enabled }).then(() => appList.reload()), 'Could not save');
  }

  async function remove(): Promise<void> {
    const body = 'Its tools leave every agent and its sign-in ends. A key it uses stays in Settings › Secrets.';
    if (!(await confirmDialog({ title: `Remove ${name}?`, body, confirmLabel: 'Remove', danger: true }))) return;
    await run(() => rpc.call('apps.remove', target).then(() => appList.reload()), 'Could not remove it');
  }

  function menu(): MenuSection[] {
    const ofMailbox = {
      password: mayChangePassword && !isRefused && { label: 'Change password', onSelect: onGiveKey },
      agent: mayChooseAgent && { label: 'Who looks after new mail', onSelect: onNewMail },
      imap: mayChooseAgent && { label: 'Mail servers', onSelect: onServers },
      // Beside the other one.
      smtp: undefined,
    } satisfies Record<LaterMailboxField, unknown>;
    return [
      sectionOf([
        { label: 'Show tools', onSelect: onShowTools },
        transport === 'http' &&
          canCall('apps.setToken') &&
          canCall('secrets.save') && { label: 'Add a token', onSelect: onGiveKey },
        isRefused && { label: actionLabels.connect, onSelect: () => run(act) },
        ...Object.values(ofMailbox),
        mayOpenFiles() && { label: `Open ${file}.json`, onSelect: () => openAppFile(file) },
      ]),
      sectionOf([mayRemove && { label: 'Remove', danger: true, onSelect: remove }]),
    ];
  }

  return (
    <SettingsRow
      icon={icons[transport]}
      label={name}
      hint={
        <>
          {(elsewhere || address !== name) && `${address} · `}
          <span
            class={classes('toned', status === 'error' && 'tone-error', (status === 'signin' || full) && 'tone-warn')}
          >
            {elsewhere ? 'Sign in in the PC browser' : appState(app)}
          </span>
        </>
      }
      reserve
      menu={menu}
    >
      {isRefused && <Button onClick={onGiveKey}>Change password</Button>}
      {action && !isRefused && (action === 'page' || canCall('apps.reconnect')) && (
        <Button busy={busy || status === 'connecting'} onClick={() => run(act)}>
          {actionLabels[action]}
        </Button>
      )}
      {canCall('apps.setEnabled') && (
        <Switch label={`${name} on`} checked={status !== 'off'} disabled={busy} onChange={setEnabled} />
      )}
      <IconButton icon="dots-three" size="small" label={`More for ${name}`} {...button} />
      <Menu {...popover} placement="bottom-end" label={name} sections={menu()} />
    </SettingsRow>
  );
}

function toolCount({ tools }: ConnectedApp): string {
  return countOf(tools, 'tool');
}

/** What the app gives, or why it does not. */
function appState(app: ConnectedApp): string {
  if (app.waits) return 'Waits until you allow it';
  if (app.status !== 'ok') return app.error || statusWords[app.status];
  if (app.full) return `${app.full} Delete letters there, or get more room from the provider.`;
  const { name } = agentRecords.get(app.newMailWakes ?? '') ?? {};
  return name ? `New mail wakes ${name} · ${toolCount(app)}` : toolCount(app);
}

type AppAction = 'test' | 'connect' | 'page' | 'allow';

/** What the row's button does. */
function appAction({ status, signInUrl, waits }: ConnectedApp): AppAction | undefined {
  if (waits) return 'allow';
  if (status === 'off') return undefined;
  if (status === 'ok' || status === 'connecting') return 'test';
  return status === 'waiting' && signInUrl ? 'page' : 'connect';
}
