import { type ConnectorTransport, transports } from '../../../../common/connectors/transports.ts';
import type { ConnectedApp } from '../../../../common/records/connected-app.ts';
import { Button, IconButton } from '../../controls/button.tsx';
import { Switch } from '../../controls/choices/switch.tsx';
import { classes } from '../../controls/classes.ts';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import type { IconName } from '../../controls/icon-names.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { Menu } from '../../controls/menus/menu.tsx';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { appList } from '../../data/lists.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isOnPc, openOutside } from '../../foundation/platform.ts';
import { canOpenOnPc, openOnPc } from '../../pane/websites/open-on-pc.ts';
import { openDataEntry } from '../open-data-entry.ts';
import { actionLabels, appAction, appState, toolCount } from './app-texts.ts';

const icons = {
  http: 'plugs',
  stdio: 'terminal-window',
  mail: 'envelope-simple',
} as const satisfies Record<ConnectorTransport, IconName>;

interface AppRowProps {
  app: ConnectedApp;
  onShowTools(): void;
  onGiveKey(): void;
  onNewMail(): void;
}

export function AppRow({ app, onShowTools, onGiveKey, onNewMail }: AppRowProps) {
  const [busy, run] = useBusyAction();
  const { button, popover } = usePopover();
  const { id, name, transport, address, status, signInUrl, waits, full } = app;
  const target = { id, name, transport };
  const { file, wakes, password } = transports[transport];
  const mayRemove = canCall('apps.remove') && (file === 'mcp' || canCall('files.writePath'));
  const mayChangePassword = password && canCall('files.writePath') && canCall('secrets.save');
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
    return [
      sectionOf([
        { label: 'Show tools', onSelect: onShowTools },
        transport === 'http' &&
          canCall('apps.setToken') &&
          canCall('secrets.save') && { label: 'Add a token', onSelect: onGiveKey },
        isRefused && { label: actionLabels.connect, onSelect: () => run(act) },
        mayChangePassword && !isRefused && { label: 'Change password', onSelect: onGiveKey },
        wakes &&
          canCall('files.writePath') &&
          canCall('system.root') && { label: 'Who looks after new mail', onSelect: onNewMail },
        canCall('files.writePath') &&
          canCall('system.root') && {
            label: `Open ${file}.json`,
            onSelect: () => openDataEntry(`connectors/${file}.json`),
          },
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
