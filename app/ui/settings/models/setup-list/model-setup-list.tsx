import { useEffect, useRef, useState } from 'preact/hooks';
import { orderedAccounts } from '../../../../../common/models/accounts/account-order.ts';
import { isOutOfReach } from '../../../../../common/models/accounts/blocked.ts';
import { cliProviders, isCliProvider } from '../../../../../common/models/coding-agents.ts';
import {
  isLocalProvider,
  type KeyVariable,
  keyVariables,
  providerName,
  providerOfKeyVariable,
} from '../../../../../common/models/providers.ts';
import type { Account } from '../../../../../common/records/account.ts';
import type { DetectionReport } from '../../../../../common/records/detection-report.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { Rows } from '../../../controls/layout/rows.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { showToast } from '../../../controls/notices/toasts.ts';
import { listIfOffered } from '../../../data/load/load-initial-data.ts';
import { accountList } from '../../../data/models.ts';
import { liveRuns } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pageNow } from '../../../foundation/minute-clock.ts';
import { ListState } from '../../list-state.tsx';
import { AccountRow } from '../account-row/account-row.tsx';
import { askToRemove } from '../accounts/account-actions.ts';
import { accountIcon, notAnsweringText, stateLabel, stateTone } from '../accounts/account-state.ts';
import { planName, planProviders } from '../accounts/plans.ts';
import { AddConnectionForm, type OpenForm } from '../add-connection/add-connection-form.tsx';
import { type ConnectionDraft, draftOfAccount, newDraft } from '../add-connection/connection-draft.ts';
import { planSignIn } from '../sign-in/plan-sign-in.ts';
import { SignInSheet } from '../sign-in/sign-in-sheet.tsx';
import { runningPlan, setupView } from '../sign-in/sign-in-state.ts';
import { SignInStatus } from '../sign-in/sign-in-status.tsx';
import { PlanRows } from './plan-rows.tsx';
import { useDetection } from './use-detection.ts';

/** The accounts and every way to add one. `connections` is the short form of the first run. */
export function ModelSetupList({ connections = false }: { connections?: boolean }) {
  const detection = useDetection();
  const running = useRunningAccounts();
  const unread = useUnreadAccounts();
  const [form, setForm] = useState<OpenForm>();
  const buttons = useRef<HTMLDivElement>(null);
  const { report, scanned } = detection;
  const accounts = orderedAccounts(accountList.value, pageNow());
  const mayAdd = canCall('accounts.add');
  const addIcon = connections ? undefined : 'plus';
  // The first run shows a plan once: as its button, and then as its login.
  const hasRow = (plan: string) => runningPlan.value !== plan && accounts.some(({ provider }) => provider === plan);
  const planButtons = planProviders.filter((plan) => !connections || !hasRow(plan));

  function openForm(opened: OpenForm): void {
    // How an earlier sign-in ended would seem to be about the form.
    if (!runningPlan.peek()) setupView.value = undefined;
    setForm(opened);
  }

  const keyRow = (account: Account, siblings: Account[]) =>
    connections ? (
      <ConnectionRow
        key={account.id}
        account={account}
        onEnterAgain={(draft) =>
          openForm({ kind: draft.service.kind === 'local' ? 'local' : 'api', draft, replaces: account })
        }
      />
    ) : (
      <AccountRow key={account.id} account={account} siblings={siblings} running={running[account.id]} />
    );

  const formButton = (kind: OpenForm['kind'], label: string) => (
    <Button
      icon={addIcon}
      data-form={kind}
      aria-pressed={form?.kind === kind}
      disabled={!mayAdd}
      onClick={() => (form?.kind === kind ? setForm(undefined) : openForm({ kind, draft: firstDraft(kind, report) }))}
    >
      {label}
    </Button>
  );

  function closeForm(): void {
    buttons.current?.querySelector<HTMLElement>(`[data-form="${form?.kind}"]`)?.focus();
    setForm(undefined);
  }

  return (
    <div class="stack">
      <Rows>
        <ListState loading={false} error={unread} />
        {cliProviders.map((provider) => (
          <PlanRows
            key={provider}
            provider={provider}
            accounts={accounts}
            running={running}
            detection={detection}
            connections={connections}
          />
        ))}
        {providerGroups(accounts).flatMap((group) => group.map((account) => keyRow(account, group)))}
        {keyVariables.map((name) => report?.envKeys.includes(name) && <EnvKeyRow key={name} envVar={name} />)}
      </Rows>
      <div ref={buttons} class="line wrap">
        {planButtons.map((provider) => (
          <Button
            key={provider}
            icon={addIcon}
            busy={runningPlan.value === provider}
            disabled={!mayAdd || !scanned}
            onClick={() => planSignIn(provider, detection)}
          >
            {planName(provider)}
          </Button>
        ))}
        {formButton('api', 'API key')}
        {formButton('local', 'Local server')}
      </div>
      <SignInStatus detection={detection} />
      {form && <AddConnectionForm key={form.replaces?.id ?? form.kind} {...form} onClose={closeForm} />}
      <SignInSheet />
    </div>
  );
}

/** The keys and servers by provider, local servers last. */
function providerGroups(accounts: readonly Account[]): Account[][] {
  const providers = [...new Set(accounts.map(({ provider }) => provider))].filter(
    (provider) => !isCliProvider(provider),
  );
  return providers
    .sort((a, b) => Number(isLocalProvider(a)) - Number(isLocalProvider(b)))
    .map((provider) => accounts.filter((account) => account.provider === provider));
}

function firstDraft(kind: OpenForm['kind'], report: DetectionReport | undefined): ConnectionDraft {
  if (kind === 'api') return newDraft('openai');
  const unused = report?.localServers.find(
    ({ provider, baseUrl }) =>
      isLocalProvider(provider) && !accountList.value.some((account) => account.baseUrl === baseUrl),
  );
  return newDraft(unused?.provider ?? 'ollama', unused?.baseUrl);
}

/** Why there are no accounts to show: the page begins without them when they can't be read. */
function useUnreadAccounts(): string | undefined {
  const { error } = useLoad(async () => {
    if (accountList.peek().length === 0) accountList.value = await listIfOffered('accounts.list');
  }, []);
  return accountList.value.length === 0 ? error : undefined;
}

/** By account id, how many turns run on it now. */
function useRunningAccounts(): Record<string, number> {
  const { data = {}, reload } = useLoad(
    async () => (canCall('accounts.running') ? rpc.call('accounts.running') : {}),
    [],
  );
  const runs = liveRuns.value.map(({ runId, engine, model }) => `${runId} ${engine} ${model}`).join();
  useEffect(() => void reload(), [runs]);
  return data;
}

/** A key or a server, as short as the first run shows it. */
function ConnectionRow({ account, onEnterAgain }: { account: Account; onEnterAgain(draft: ConnectionDraft): void }) {
  const [busy, run] = useBusyAction();
  const problem = notAnsweringText(account);
  const draft = problem && draftOfAccount(account);
  // One that is merely out of reach works again by itself.
  const isUseless = problem && !isOutOfReach(account);
  const remove = (): unknown => (isUseless ? rpc.call('accounts.remove', { id: account.id }) : askToRemove(account));
  return (
    <SettingsRow
      icon={accountIcon(account)}
      label={account.label}
      hint={
        <span role="status" class={`toned tone-${problem ? 'error' : stateTone(account, pageNow())}`}>
          {problem ?? stateLabel(account)}
        </span>
      }
    >
      {draft && (
        <Button disabled={busy} onClick={() => onEnterAgain(draft)}>
          Enter again
        </Button>
      )}
      <Button variant="ghost" disabled={busy} onClick={() => run(remove)}>
        Remove
      </Button>
    </SettingsRow>
  );
}

/** Offers a key variable of the runtime's environment that no account reads yet. */
function EnvKeyRow({ envVar }: { envVar: KeyVariable }) {
  const [busy, run] = useBusyAction();
  const provider = providerOfKeyVariable(envVar);
  const accounts = accountList.value;
  if (
    !provider ||
    provider === 'ollama' ||
    accounts.some((account) => account.auth === 'env' && account.envVar === envVar)
  )
    return null;
  const connected = accounts.some((account) => account.provider === provider && account.auth !== 'env');

  const connect = async () => {
    await rpc.call('accounts.add', { provider, envVar });
    showToast({
      title: `${providerName(provider)} connected`,
      body: `Tamsel reads the key from ${envVar} while it runs and never stores it.`,
    });
  };

  return (
    <SettingsRow
      icon="key"
      label={providerName(provider)}
      hint={`Key in ${envVar}${connected ? ' · already connected with another key' : ''}`}
    >
      <Button busy={busy} disabled={!canCall('accounts.add')} onClick={() => run(connect)}>
        Use
      </Button>
    </SettingsRow>
  );
}
