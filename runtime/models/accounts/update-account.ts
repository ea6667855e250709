import { throwBadRequest } from '../../../common/errors.ts';
import { creditsKeyOf, creditsLabel, typedLabel } from '../../../common/models/accounts/account-labels.ts';
import { extraUsagePossible, isPaidApiAccount } from '../../../common/models/accounts/billing-class.ts';
import { mayBeOwnServer } from '../../../common/models/provider-catalog.ts';
import type { Account } from '../../../common/records/account.ts';
import type { AccountsService } from './accounts-service.ts';

const flags = ['credits', 'extraUsage', 'thisPcOnly', 'planVoice'] as const;

export interface AccountPatch extends Partial<Record<(typeof flags)[number] | 'enabled' | 'ownServer', boolean>> {
  label?: string;
  priority?: number;
}

export function updateAccount(accounts: AccountsService, id: string, patch: AccountPatch): Account {
  const label = typedLabel(patch.label);
  checkFlags(accounts.require(id), patch);
  if (label && accounts.entries.has(id)) accounts.entries.rename(id, label);

  // Read after the rename, which takes in any pending edit of the file.
  const before = accounts.require(id);
  const next = { ...before, label: label || before.label, enabled: patch.enabled ?? before.enabled };
  if (patch.priority !== undefined && Number.isFinite(patch.priority)) next.priority = Math.round(patch.priority);
  for (const flag of flags) if (patch[flag] !== undefined) next[flag] = patch[flag] || undefined;
  if (patch.enabled === false) next.state = 'disabled';
  if (patch.ownServer !== undefined) next.ownServer = patch.ownServer;
  const switchedOn = patch.enabled === true && before.state === 'disabled';
  if (switchedOn) Object.assign(next, { state: 'unknown', coolingUntil: undefined });

  const key =
    next.label === before.label || before.provider !== 'claude' ? undefined : creditsKeyOf(before, accounts.list());
  const saved = accounts.save(next);
  if (key) updateAccount(accounts, key.id, { label: creditsLabel(next) });
  if (switchedOn) accounts.startCheck(id);
  return saved;
}

function checkFlags(account: Account, { credits, extraUsage, thisPcOnly, planVoice, ownServer }: AccountPatch): void {
  if (credits && !isPaidApiAccount(account)) {
    throwBadRequest(
      'Plan credits come with an Anthropic, OpenAI or OpenAI-compatible key (a subscription such as Qwen Token Plan).',
    );
  }
  const noExtraUsage = extraUsage && extraUsagePossible(account).reason;
  if (noExtraUsage) throwBadRequest(noExtraUsage);
  if (thisPcOnly !== undefined && account.auth !== 'cli') throwBadRequest('Only a plan login can stay on this PC.');
  if (ownServer !== undefined && !mayBeOwnServer(account))
    throwBadRequest('Only a server on the web needs this answer.');
  if (planVoice && (account.provider !== 'codex' || account.auth !== 'cli')) {
    throwBadRequest('Only a ChatGPT plan login can speak in calls.');
  }
}
