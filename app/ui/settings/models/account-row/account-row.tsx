import type { Account } from '../../../../../common/records/account.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { Button, IconButton } from '../../../controls/button.tsx';
import { Switch } from '../../../controls/choices/switch.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { usePopover } from '../../../controls/layers/use-popover.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { Menu } from '../../../controls/menus/menu.tsx';
import { Tag } from '../../../controls/tag.tsx';
import { useNow } from '../../../controls/use-now.ts';
import { modelList, signInFailures } from '../../../data/models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { changeAccount } from '../accounts/account-actions.ts';
import { accountIcon, stateLabel, stateTone } from '../accounts/account-state.ts';
import { isChatGptPlanLogin, needsSignIn } from '../accounts/plans.ts';
import { signInAccount } from '../sign-in/row-sign-in.ts';
import type { AccountControls } from './account-controls.ts';
import { accountLines, canHoldCredits, modelsOfAccount, refusedLines } from './account-lines.ts';
import { accountMenu } from './account-menu.ts';
import { AccountSwitch } from './account-switch.tsx';
import { LoginDetails } from './login-details.tsx';
import { NewKeyField } from './new-key-field.tsx';
import { ResetButton } from './reset-button.tsx';
import './account-row.css';
import { useState } from 'preact/hooks';

interface AccountRowProps {
  account: Account;
  siblings: readonly Account[];
  /** How many turns run on it now. */
  running?: number;
  title?: string;
}

export function AccountRow({ account, siblings, running = 0, title = account.label }: AccountRowProps) {
  const [busy, run] = useBusyAction();
  const [modelsShown, setModelsShown] = useState(false);
  const now = useNow(10 * secondMs);
  const { button, popover } = usePopover();
  const { enabled, label } = account;
  const controls = { account, run, disabled: busy || !canCall('accounts.update') };
  const models = modelsOfAccount(account, modelList.value);
  const signInFailure = signInFailures.value[account.id]?.message;
  const lines = accountLines(account, { title, modelCount: models.length, signInFailure, now });
  lines.push(...refusedLines(account, modelList.value));
  if (modelsShown) lines.push(models.map(({ name }) => name).join(' · '));
  const menu = accountMenu(account, {
    siblings,
    run,
    models: { any: models.length > 0, shown: modelsShown, toggle: () => setModelsShown(!modelsShown) },
  });

  return (
    <SettingsRow
      class="account-row"
      icon={accountIcon(account)}
      label={title}
      tags={
        running > 0 ? (
          <Tag tone="info">Running now · {countOf(running, 'turn')}</Tag>
        ) : (
          <Tag tone={stateTone(account, now)}>{stateLabel(account, now)}</Tag>
        )
      }
      hint={lines.map((line) => (
        <span key={line} class="fact">
          {line}
        </span>
      ))}
      menu={controls.disabled ? undefined : () => menu}
      below={
        account.auth === 'cli' ? (
          <LoginDetails {...controls} now={now} />
        ) : account.auth === 'api_key' && enabled && account.state === 'needs_login' ? (
          <NewKeyField {...controls} />
        ) : (
          enabled &&
          canHoldCredits(account) && (
            <AccountSwitch
              {...controls}
              setting="credits"
              text="Plan credits"
              hint="Switch on when a subscription prepays this key"
            />
          )
        )
      }
    >
      <ActionSlot {...controls} />
      <span class="power" aria-hidden="true">
        {enabled ? 'On' : 'Off'}
      </span>
      <Switch
        label={`Use ${label}`}
        title={
          enabled
            ? 'Switched on: this account is used'
            : 'Switched off: this account is not used until you switch it on'
        }
        checked={enabled}
        disabled={controls.disabled}
        onChange={(on) => run(() => changeAccount(account, { enabled: on }))}
      />
      <IconButton icon="dots-three" size="small" label={`More for ${label}`} disabled={controls.disabled} {...button} />
      <Menu {...popover} placement="bottom-end" label={label} sections={menu} />
    </SettingsRow>
  );
}

function ActionSlot(controls: AccountControls) {
  const { account, disabled, run } = controls;
  const action = (label: string, act: () => unknown) => (
    <Button disabled={disabled} onClick={() => run(act)}>
      {label}
    </Button>
  );
  if (!account.enabled) return action('Switch on', () => changeAccount(account, { enabled: true }));
  if (needsSignIn(account)) return action('Sign in', () => signInAccount(account));
  const mayAnswerAgain = account.auth === 'cli' ? ['error', 'unreachable'] : ['error', 'unreachable', 'cooling'];
  if (mayAnswerAgain.includes(account.state) && canCall('accounts.check')) {
    return action('Check again', () => rpc.call('accounts.check', { id: account.id }));
  }
  return isChatGptPlanLogin(account) ? <ResetButton {...controls} /> : null;
}
