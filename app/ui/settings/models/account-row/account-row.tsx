import './account-row.css';
import { useEffect, useRef, useState } from 'preact/hooks';
import { ownHomeProvider } from '../../../../../common/models/coding-agents.ts';
import { mayBeOwnServer } from '../../../../../common/models/provider-catalog.ts';
import type { Account, ResetOutcome } from '../../../../../common/records/account.ts';
import { secretIdOf } from '../../../../../common/secrets/secret-handles.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { Button, IconButton } from '../../../controls/button.tsx';
import { Switch } from '../../../controls/choices/switch.tsx';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { type RunAction, useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { usePopover } from '../../../controls/layers/use-popover.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { Menu } from '../../../controls/menus/menu.tsx';
import type { MenuItem, MenuSection } from '../../../controls/menus/menu-sections.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { Tag } from '../../../controls/tag.tsx';
import { comingTime } from '../../../controls/time-texts.ts';
import { useNow } from '../../../controls/use-now.ts';
import { modelList, newKeyWanted, signInFailures } from '../../../data/models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { changeSecretValue } from '../../../secrets/change-secret-value.ts';
import {
  askToRemove,
  changeAccount,
  deleteHistories,
  renameAccount,
  replaceAccount,
  signOutAccount,
  swapPlaces,
} from '../accounts/account-actions.ts';
import { accountIcon, stateLabel, stateTone } from '../accounts/account-state.ts';
import { changeWhoseServer } from '../accounts/own-server.ts';
import { isChatGptPlanLogin, isWatchedPlan, needsSignIn } from '../accounts/plans.ts';
import { addLogin, signInAccount } from '../sign-in/row-sign-in.ts';
import type { AccountControls } from './account-controls.ts';
import { accountLines, canHoldCredits, modelsOfAccount, refusedLines } from './account-lines.ts';
import { AccountSwitch } from './account-switch.tsx';
import { LoginDetails } from './login-details.tsx';

const outcomeToasts: Record<ResetOutcome, Parameters<typeof showToast>[0]> = {
  reset: { title: 'Limits reset', body: 'The plan has its full quota again.' },
  nothingToReset: { title: 'Nothing to reset', body: 'No limit is used yet; the reset stays banked.', tone: 'error' },
  noCredit: { title: 'No reset left', body: 'This plan has no banked reset any more.', tone: 'error' },
  alreadyRedeemed: { title: 'Reset already used', body: 'It was redeemed somewhere else.', tone: 'error' },
};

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

/** For an account whose key is refused or gone. */
function NewKeyField({ account, disabled, run }: AccountControls) {
  const [typed, setTyped] = useState('');
  const form = useRef<HTMLFormElement>(null);
  const isWanted = newKeyWanted.value;
  useEffect(() => {
    if (!isWanted) return;
    newKeyWanted.value = false;
    form.current?.querySelector('input')?.focus();
  }, [isWanted]);
  const save = () =>
    run(async () => {
      await replaceKey(account, typed.trim());
      setTyped('');
      showToast({ title: 'New key stored', body: 'It is kept encrypted and never shown again.' });
    });
  return (
    <form
      ref={form}
      class="line"
      onSubmit={(event) => {
        event.preventDefault();
        if (typed.trim()) void save();
      }}
    >
      <TextInput
        type="password"
        aria-label={`New key for ${account.label}`}
        placeholder="New API key"
        value={typed}
        onChange={setTyped}
      />
      <Button type="submit" variant="primary" disabled={disabled || !typed.trim()}>
        Save key
      </Button>
    </form>
  );
}

/** The new value takes the old one's place in the secrets, from where the account has it. One that is gone has no place. */
async function replaceKey(account: Account, apiKey: string): Promise<void> {
  const { provider, label, baseUrl, secretId = '' } = account;
  if (await changeSecretValue(secretIdOf(secretId) ?? secretId, apiKey, apiKey.slice(-4))) return;
  await replaceAccount(account, { provider, label, baseUrl, apiKey });
}

/** Redeems one of the limit resets that a ChatGPT plan has banked. */
function ResetButton({ account: { id, label, limits }, disabled, run }: AccountControls) {
  const { available = 0, credits: [next] = [] } = limits?.resets ?? {};
  if (available < 1) return null;

  async function redeem(): Promise<void> {
    const sure = await confirmDialog({
      title: `Use a reset for ${label}?`,
      body: "The plan's limits start afresh, and one banked reset is gone. This cannot be undone.",
      confirmLabel: 'Use reset',
    });
    if (sure) showToast(outcomeToasts[(await rpc.call('accounts.useReset', { id, creditId: next?.id })).outcome]);
  }

  const expiry = next?.expiresAt ? `, expires ${comingTime(next.expiresAt)}` : '';
  return (
    <Button
      title={next && `Next: ${next.title ?? 'a reset'}${expiry}`}
      disabled={disabled}
      onClick={() => run(redeem, 'Could not use the reset')}
    >
      Use reset ({available})
    </Button>
  );
}

interface MenuFacts {
  /** The accounts of its provider, in their order. */
  siblings: readonly Account[];
  models: { any: boolean; shown: boolean; toggle(): void };
  run: RunAction;
}

function accountMenu(account: Account, { siblings, models, run }: MenuFacts): MenuSection[] {
  const { provider, enabled } = account;
  const isLogin = account.auth === 'cli';
  const item = (label: string, action: () => unknown, look?: Partial<MenuItem>): MenuItem => ({
    label,
    onSelect: () => run(action),
    ...look,
  });
  const move = (label: string, direction: -1 | 1) => {
    const neighbour = siblings[siblings.indexOf(account) + direction];
    return item(label, () => neighbour && swapPlaces(account, neighbour, direction), { disabled: !neighbour });
  };
  const groups: (MenuItem | false)[][] = [
    siblings.length > 1 ? [move('Move up', -1), move('Move down', 1)] : [],
    [
      item('Rename', () => renameAccount(account)),
      item(models.shown ? 'Hide models' : 'Show models', models.toggle, { disabled: !models.any }),
      mayBeOwnServer(account) && item('Whose server it is', () => changeWhoseServer(account)),
      isLogin && ownHomeProvider(provider) && item('Add another account', () => addLogin({ provider })),
      isLogin && item('Sign in', () => signInAccount(account)),
      isWatchedPlan(account) &&
        item('Sign out', () => signOutAccount(account), { disabled: account.state === 'needs_login' }),
      item(enabled ? 'Disable' : 'Enable', () => changeAccount(account, { enabled: !enabled })),
    ],
    [
      provider === 'claude' &&
        !!account.home &&
        item('Delete histories', () => deleteHistories(account), { danger: true }),
      item('Remove', () => askToRemove(account), { danger: true }),
    ],
  ];
  return groups.map((items) => ({ items: items.filter((entry) => entry !== false) }));
}
