import './account-row.css';
import { useEffect, useRef, useState } from 'preact/hooks';
import { isPaidApiAccount } from '../../../../../common/models/accounts/billing-class.ts';
import { hasRefusedKey, isOutOfReach, lacksCredit, stateAt } from '../../../../../common/models/accounts/blocked.ts';
import { creditWords } from '../../../../../common/models/accounts/credit-words.ts';
import { fullWindowsReset } from '../../../../../common/models/accounts/usage-windows.ts';
import { ownHomeProvider } from '../../../../../common/models/coding-agents.ts';
import { catalogueEntryOf, mayBeOwnServer } from '../../../../../common/models/provider-catalog.ts';
import { isLocalProvider, providerName } from '../../../../../common/models/providers.ts';
import { serverElsewhere } from '../../../../../common/models/server-base-url.ts';
import type { Account, AccountHold, ResetOutcome } from '../../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../../common/records/catalog-model.ts';
import { secretIdOf } from '../../../../../common/secrets/secret-handles.ts';
import { capitalized, countOf } from '../../../../../common/text/cut-text.ts';
import { minuteMs, secondMs } from '../../../../../common/time/durations.ts';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';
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
import { pageNow } from '../../../foundation/minute-clock.ts';
import { pcText } from '../../../foundation/pc-text.ts';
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
import { quotaLines } from '../accounts/limit-readings.ts';
import { changeWhoseServer } from '../accounts/own-server.ts';
import { isChatGptPlanLogin, isWatchedPlan, needsSignIn, planLabel } from '../accounts/plans.ts';
import { addLogin, signInAccount } from '../sign-in/row-sign-in.ts';
import { type AccountControls, AccountSwitch } from './account-switch.tsx';
import { LoginDetails } from './login-details.tsx';

const outcomeToasts: Record<ResetOutcome, Parameters<typeof showToast>[0]> = {
  reset: { title: 'Limits reset', body: 'The plan has its full quota again.' },
  nothingToReset: { title: 'Nothing to reset', body: 'No limit is used yet; the reset stays banked.', tone: 'error' },
  noCredit: { title: 'No reset left', body: 'This plan has no banked reset any more.', tone: 'error' },
  alreadyRedeemed: { title: 'Reset already used', body: 'It was redeemed somewhere else.', tone: 'error' },
};

const maxRefusedLines = 3;
const qwenTokenPlanHosts = ['dashscope-intl.aliyuncs.com', 'dashscope.aliyuncs.com'];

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
        ) : account.auth === 'api_key' && hasRefusedKey(account) ? (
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
  if ((hasRefusedKey(account) || lacksCredit(account)) && canCall('accounts.try')) {
    return action('Check again', () => haveAnswer(account));
  }
  const mayAnswerAgain = account.auth === 'cli' ? ['error', 'unreachable'] : ['error', 'unreachable', 'cooling'];
  if (mayAnswerAgain.includes(stateAt(account, pageNow())) && canCall('accounts.check')) {
    return action('Check again', () => rpc.call('accounts.check', { id: account.id }));
  }
  return isChatGptPlanLogin(account) ? <ResetButton {...controls} /> : null;
}

/** A check is answered by some services whose models would not answer. */
async function haveAnswer({ id }: Account): Promise<void> {
  const tried = await rpc.call('accounts.try', { id });
  if (!tried.ok) throw new Error(tried.message);
  await rpc.call('accounts.check', { id });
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

function modelsOfAccount({ id, enabled, state }: Account, models: readonly CatalogModel[]): CatalogModel[] {
  if (enabled && state === 'unreachable') return [];
  return models
    .filter((model) => model.accounts.includes(id) && !model.refused?.[id])
    .sort((a, b) => a.name.localeCompare(b.name, 'en', { numeric: true }));
}

/** The account is connected, and yet these cannot run on it. */
function refusedLines({ id, enabled }: Account, models: readonly CatalogModel[]): string[] {
  const refused = enabled ? models.filter((model) => model.refused?.[id]) : [];
  const more = refused.length - maxRefusedLines;
  const lines = refused.slice(0, maxRefusedLines).map((model) => `${model.name}: ${model.refused?.[id]}.`);
  return more > 0 ? [...lines, `${countOf(more, 'more model')} refused`] : lines;
}

interface LineFacts {
  title: string;
  modelCount: number;
  signInFailure?: string;
  now: number;
}

/** The lines under an account's title. */
function accountLines(account: Account, facts: LineFacts): string[] {
  const { email, enabled, state, hold } = account;
  const service = catalogueEntryOf(account)?.name ?? providerName(account.provider);
  return [
    email && `Login: ${email}`,
    hintLine(account, service, facts),
    !enabled && hold?.reason === 'billing' && billingText(hold),
    lacksCredit(account) && unpaidText(account),
    state === 'needs_login' && facts.signInFailure,
    mayBeOwnServer(account) &&
      account.ownServer &&
      'Your own server: what agents on its models are told stays on your servers and PCs',
    enabled && state === 'unreachable' && unreachableText(account, service),
    enabled && state === 'error' && account.checkMessage,
    ...(isWatchedPlan(account) ? [] : quotaLines(account.limits, facts.now)),
    account.credits &&
      canHoldCredits(account) &&
      'Prepaid credits from a plan – used like a plan, before paying keys; they expire monthly',
    isQwenTokenPlan(account) &&
      'Alibaba Qwen Token Plan covers agent tools such as Tamsel; direct API calls are excluded from its Personal plan',
  ].flatMap((line) => line || []);
}

function canHoldCredits(account: Account): boolean {
  return account.auth !== 'cli' && isPaidApiAccount(account);
}

function hintLine(account: Account, service: string, { title, modelCount, now }: LineFacts): string {
  const { auth, state, coolingUntil = 0 } = account;
  const problem = keyProblem(account);
  // A pause that ends with the window, to the minute, is told by the tag already.
  const reset = fullWindowsReset(account.limits, now);
  const coolsLonger = state === 'cooling' && coolingUntil > (reset ? reset + minuteMs : now);
  const parts = [
    !title.toLowerCase().includes(service.toLowerCase()) && service,
    problem,
    planLabel(account),
    auth !== 'cli' && account.baseUrl,
    auth === 'env' && !problem && `Key from ${account.envVar}`,
    account.detected && pcText('found on this PC'),
    coolsLonger && !problem && `Available again ${comingTime(coolingUntil, now)}`,
    modelCount > 0 && countOf(modelCount, 'model'),
  ];
  return parts.filter(Boolean).join(' · ');
}

function unreachableText(account: Account, service: string): string {
  if (isOutOfReach(account)) return `${service} cannot be reached. This row turns Connected by itself once it can.`;
  return isLocalProvider(account.provider) && !serverElsewhere(account)
    ? `${service} ${pcText('is not running on this PC')}. Start ${service}, then this row turns Connected by itself.`
    : 'The server does not answer. Start it, then this row turns Connected by itself.';
}

function keyProblem(account: Account): string | undefined {
  const { auth, envVar } = account;
  if (!hasRefusedKey(account)) return undefined;
  if (auth === 'env')
    return `The key in ${envVar} is missing or was rejected – set a valid key and restart Tamsel, or remove this connection`;
  return auth === 'api_key'
    ? 'The key is missing or was rejected. Enter a new one below'
    : 'The server rejected this connection – fix its access settings, then remove it and add it again';
}

function unpaidText(account: Account): string {
  const { why, remedy } = creditWords(account, 'this key');
  return `${capitalized(why)}. ${remedy}, then write to an agent: that tries it at once.`;
}

function billingText({ message }: AccountHold): string {
  const said = message ? ` The provider said: "${message}".` : '';
  return `Switched off by itself: the provider refused this plan for a payment problem.${said} Fix the payment with the provider, then switch it on.`;
}

function isQwenTokenPlan({ provider, baseUrl = '' }: Account): boolean {
  const host = `.${tryParseUrl(baseUrl)?.hostname}`;
  return provider === 'compatible' && qwenTokenPlanHosts.some((known) => host.endsWith(`.${known}`));
}
