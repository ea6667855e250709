import {
  accountReady,
  hasRefusedKey,
  isOutOfReach,
  lacksCredit,
  noModelYet,
  stateAt,
} from '../../../../../common/models/accounts/blocked.ts';
import { fullWindowsReset } from '../../../../../common/models/accounts/usage-windows.ts';
import { isLocalProvider } from '../../../../../common/models/providers.ts';
import type { Account, AccountState } from '../../../../../common/records/account.ts';
import { hourMs } from '../../../../../common/time/durations.ts';
import type { IconName } from '../../../controls/icon-names.ts';
import type { Tone } from '../../../controls/tone.ts';
import { pageNow } from '../../../foundation/minute-clock.ts';
import { percentLeft, resetText } from './limit-readings.ts';
import { isFreeClaudePlan } from './plans.ts';

const stateLooks: Record<AccountState, { label: string; tone: Tone }> = {
  ok: { label: 'Connected', tone: 'ok' },
  needs_login: { label: 'Sign-in needed', tone: 'warn' },
  cooling: { label: 'Limit reached', tone: 'warn' },
  error: { label: 'Error', tone: 'error' },
  disabled: { label: 'Switched off', tone: 'default' },
  unknown: { label: 'Checking…', tone: 'default' },
  unreachable: { label: 'Not running', tone: 'warn' },
};

export function stateLabel(account: Account, now = pageNow()): string {
  if (!account.enabled) return account.hold?.reason === 'billing' ? 'Off: payment problem' : 'Switched off';
  if (lacksModel(account)) return 'No model yet';
  if (isFreeClaudePlan(account)) return 'Needs Pro or Max';
  if (lacksCredit(account)) return account.hold?.reason === 'cap' ? 'At its spending limit' : 'No credit';
  if (hasRefusedKey(account)) return stateLooks.needs_login.label;
  const reset = accountReady(account) && resetText(account.limits, now);
  if (reset) return reset;
  const atLimit = account.limits?.windows.some((window) => percentLeft(window, now) === 0);
  if (account.state === 'unreachable' && !isLocalProvider(account.provider)) return 'Not reachable';
  const state = stateAt(account, now);
  const isBrief = (account.coolingUntil ?? now) - now < hourMs;
  return state === 'cooling' && !atLimit && isBrief ? 'Paused briefly' : stateLooks[state].label;
}

export function stateTone(account: Account, now: number): Tone {
  if (!account.enabled) return account.hold?.reason === 'billing' ? 'error' : 'default';
  if (lacksModel(account) || lacksCredit(account)) return 'warn';
  const held = accountReady(account) && fullWindowsReset(account.limits, now) !== undefined;
  return stateLooks[held ? 'cooling' : stateAt(account, now)].tone;
}

function lacksModel({ state, checkMessage }: Account): boolean {
  return state === 'error' && checkMessage === noModelYet;
}

export function notAnsweringText(account: Account): string | undefined {
  const { enabled, state, auth, checkMessage } = account;
  if (isOutOfReach(account)) return 'Not reachable right now';
  if (!enabled || !['needs_login', 'error', 'unreachable'].includes(state)) return undefined;
  if (state === 'error' && checkMessage) return checkMessage;
  return `Not answering – check the ${auth === 'local' || auth === 'none' ? 'server' : 'key'}`;
}

export function accountIcon({ auth }: Account): IconName {
  if (auth === 'cli') return 'terminal-window';
  return auth === 'local' || auth === 'none' ? 'hard-drives' : 'key';
}
