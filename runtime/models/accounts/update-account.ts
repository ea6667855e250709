import { throwBadRequest } from '../../../common/errors.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import { creditsKeyOf, creditsLabel, typedLabel } from '../../../common/models/accounts/account-labels.ts';
import { extraUsagePossible, isPaidApiAccount } from '../../../common/models/accounts/billing-class.ts';
import { mayBeOwnServer } from '../../../common/models/provider-catalog.ts';
import type { Account } from '../../../common/records/account.ts';
import type { AccountsService } from './accounts-service.ts';

export type AccountPatch = Omit<ParamsOf<'accounts.update'>, 'id'>;
type Mark = Exclude<keyof AccountPatch, 'label' | 'priority' | 'enabled'>;

/** Why an account can't be given that mark. */
const whyNot: Record<Mark, (account: Account, isOn: boolean) => string | false | undefined> = {
  credits: (account, isOn) =>
    isOn &&
    !isPaidApiAccount(account) &&
    'Plan credits come with an Anthropic, OpenAI or OpenAI-compatible key (a subscription such as Qwen Token Plan).',
  extraUsage: (account, isOn) => isOn && extraUsagePossible(account).reason,
  thisPcOnly: ({ auth }) => auth !== 'cli' && 'Only a plan login can stay on this PC.',
  ownServer: (account) => !mayBeOwnServer(account) && 'Only a server on the web needs this answer.',
  planVoice: ({ provider, auth }, isOn) =>
    isOn && (provider !== 'codex' || auth !== 'cli') && 'Only a ChatGPT plan login can speak in calls.',
};

export function updateAccount(accounts: AccountsService, id: string, patch: AccountPatch): Account {
  const { label: typed, priority, enabled, ...marks } = patch;
  const label = typedLabel(typed);
  const given = (Object.keys(whyNot) as Mark[]).flatMap((mark) => {
    const isOn = marks[mark];
    return isOn === undefined ? [] : { mark, isOn };
  });
  for (const { mark, isOn } of given) {
    const refusal = whyNot[mark](accounts.require(id), isOn);
    if (refusal) throwBadRequest(refusal);
  }
  if (label && accounts.entries.has(id)) accounts.entries.rename(id, label);

  // Read after the rename, which takes in any pending edit of the file.
  const before = accounts.require(id);
  const next = { ...before, label: label || before.label, enabled: enabled ?? before.enabled };
  if (priority !== undefined && Number.isFinite(priority)) next.priority = Math.round(priority);
  // Whose server it is has been answered by a "no", too.
  for (const { mark, isOn } of given)
    if (mark === 'ownServer') next.ownServer = isOn;
    else next[mark] = isOn || undefined;
  if (enabled === false) next.state = 'disabled';
  const switchedOn = enabled === true && before.state === 'disabled';
  if (switchedOn) Object.assign(next, { state: 'unknown', coolingUntil: undefined });

  const key =
    next.label === before.label || before.provider !== 'claude' ? undefined : creditsKeyOf(before, accounts.list());
  const saved = accounts.save(next);
  if (key) updateAccount(accounts, key.id, { label: creditsLabel(next) });
  if (switchedOn) accounts.startCheck(id);
  return saved;
}
