import { useState } from 'preact/hooks';
import { creditsKeyOf, creditsLabel } from '../../../../../common/models/accounts/account-labels.ts';
import { extraUsagePossible } from '../../../../../common/models/accounts/billing-class.ts';
import { hasRefusedKey } from '../../../../../common/models/accounts/blocked.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { Button } from '../../../controls/button.tsx';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { accountList, usageList } from '../../../data/models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { session } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import {
  askToRemove,
  changeAccount,
  removeWithKey,
  shareWithAllPcs,
  signOutAccount,
} from '../accounts/account-actions.ts';
import { percentLeft, quotaLines } from '../accounts/limit-readings.ts';
import {
  canLinkConsole,
  hasMonthlyCredits,
  isChatGptPlanLogin,
  isWatchedPlan,
  sharedPlanHint,
} from '../accounts/plans.ts';
import { WindowMeter } from '../accounts/window-meter.tsx';
import { type AccountControls, AccountSwitch, SwitchLine } from './account-switch.tsx';

const liveVoiceText = 'Live voice with my ChatGPT plan';

/** What stands under the row of a coding CLI's login. */
export function LoginDetails({ now, ...controls }: AccountControls & { now: number }) {
  const { account, disabled, run } = controls;
  const signedInPlan = isWatchedPlan(account) && account.state !== 'needs_login';
  return (
    <>
      {signedInPlan && <AccountLimits account={account} now={now} />}
      {signedInPlan && extraUsagePossible(account).possible && (
        <AccountSwitch
          {...controls}
          setting="extraUsage"
          text={`When the plan runs out: continue with ${account.provider === 'codex' ? 'ChatGPT credits' : 'paid extra usage'}`}
          hint={account.extraUsage && 'The provider bills what goes past the limit'}
        />
      )}
      {signedInPlan && canLinkConsole(account) && <PlanCreditsKeyBox {...controls} />}
      {runtimeOffers('devices.') && (
        <SwitchLine
          text="On all PCs of this company"
          hint={account.thisPcOnly ? pcText('Only this PC uses it') : sharedPlanHint}
          checked={!account.thisPcOnly}
          disabled={disabled}
          onChange={(shared) => run(() => shareWithAllPcs(account, shared))}
        />
      )}
      {isChatGptPlanLogin(account) && runtimeOffers('calls.') && (
        <AccountSwitch
          {...controls}
          setting="planVoice"
          text={liveVoiceText}
          label={`${liveVoiceText}: ${account.label}`}
          hint="Calls use your ChatGPT plan's voice limit. Unofficial – OpenAI does not offer this; it may stop working any day."
        />
      )}
      <div class="line wrap foot">
        {signedInPlan && (
          <Button variant="ghost" disabled={disabled} onClick={() => run(() => signOutAccount(account))}>
            Sign out
          </Button>
        )}
        <Button variant="ghost" disabled={disabled} onClick={() => run(() => askToRemove(account))}>
          Remove from this company
        </Button>
      </div>
    </>
  );
}

function AccountLimits({ account: { id, limits }, now }: { account: Account; now: number }) {
  const windows = limits?.windows.filter((window) => percentLeft(window, now) !== undefined) ?? [];
  if (windows.length === 0) return <small>Limits show once they have been read.</small>;
  const stale = usageList.value.find(({ accountId }) => accountId === id)?.limits?.stale;
  const tooltip = [...(stale ? ['Last reading may be outdated'] : []), ...quotaLines(limits, now)];
  return (
    <div class="limits" title={tooltip.join('\n')}>
      {windows.map((window) => (
        <WindowMeter key={window.name} window={window} now={now} />
      ))}
    </div>
  );
}

/** Whether this runtime has a family of methods at all: a switch for other PCs or calls means nothing without them. */
function runtimeOffers(family: string): boolean {
  return session.value?.allowedMethods.some((method) => method.startsWith(family)) ?? false;
}

function PlanCreditsKeyBox({ account, disabled, run }: AccountControls) {
  const [typed, setTyped] = useState('');
  const [replacing, setReplacing] = useState(false);
  const key = linkedKeyAccount(account);
  const rejected = key && hasRefusedKey(key);
  const monthly = hasMonthlyCredits(account);
  const usualHint = monthly
    ? "An API key spends this plan's monthly credits before any paid key"
    : 'An API key beside this plan, billed per use';
  const button = (label: string, action: () => unknown, off = false) => (
    <Button disabled={disabled || off} onClick={() => run(action)}>
      {label}
    </Button>
  );

  function closeField(): void {
    setTyped('');
    setReplacing(false);
  }

  function save(): Promise<void> {
    closeField();
    return saveCreditsKey(account, typed.trim());
  }

  return (
    <div class="stack credits-key">
      <div>
        {monthly ? 'Monthly API credits' : 'API key'}
        <small>
          {rejected
            ? 'The stored key is gone from the secrets catalog or Anthropic rejected it – paste a key again, or remove it'
            : usualHint}
        </small>
      </div>
      <div class="line wrap">
        {key && !rejected && !replacing ? (
          button('Replace', () => setReplacing(true))
        ) : (
          <>
            <TextInput
              type="password"
              aria-label={`API key for ${account.label}`}
              placeholder="sk-ant-…"
              value={typed}
              onChange={setTyped}
            />
            {button('Save', save, !typed.trim())}
            {button('Let the AI set it up', () => handCreditsToAgent(account))}
            {replacing && button('Cancel', closeField)}
          </>
        )}
        {key && !replacing && button('Remove', () => removeCreditsKey(account, key))}
      </div>
    </div>
  );
}

function linkedKeyAccount(plan: Account): Account | undefined {
  return creditsKeyOf(plan, accountList.value);
}

/** The old key goes only when Anthropic has accepted the new one. */
async function saveCreditsKey(plan: Account, apiKey: string): Promise<void> {
  const old = linkedKeyAccount(plan);
  if (old) await rpc.call('accounts.test', { provider: 'anthropic', apiKey });
  const added = await rpc.call('accounts.add', { provider: 'anthropic', label: creditsLabel(plan), apiKey });
  if (hasMonthlyCredits(plan)) await changeAccount(added, { credits: true });
  if (old && old.id !== added.id) await removeWithKey(old);
  showToast({ title: 'API key stored', body: 'It is kept encrypted and never shown again.' });
}

async function removeCreditsKey(plan: Account, key: Account): Promise<void> {
  const sure = await confirmDialog({
    title: `Remove the API key of ${plan.label}?`,
    body: 'The key leaves this company, unless something else uses it. The plan itself stays.',
    confirmLabel: 'Remove',
    danger: true,
  });
  if (sure) await removeWithKey(key);
}

async function handCreditsToAgent(plan: Account): Promise<void> {
  const question = hasMonthlyCredits(plan)
    ? {
        title: 'Link your Anthropic Console organisation?',
        body: "The AI will sign in to Anthropic in your browser, link your Console organisation to this plan and create an API key called 'Tamsel'. Tamsel stores the key encrypted. Anthropic can't undo the link.",
        confirmLabel: 'Link and create key',
      }
    : {
        title: 'Create an Anthropic API key?',
        body: "The AI will sign in to Anthropic in your browser and create an API key called 'Tamsel'. Tamsel stores the key encrypted. The key is billed per use.",
        confirmLabel: 'Create key',
      };
  if (!(await confirmDialog({ ...question, careful: true, note: plan.email && `Account: ${plan.email}` }))) return;
  const { assignee } = await rpc.call('accounts.setupCredits', { id: plan.id });
  showToast({
    title: 'Handed to your manager',
    body: `${assignee} sets it up and asks you only for a step only you can do.`,
  });
}
