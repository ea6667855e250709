import type { Account } from '../../records/account.ts';
import { cutText } from '../../text/cut-text.ts';
import { timeOrDayTime } from '../../time/format-time.ts';
import { coolingState, hasRefusedKey, lacksCredit } from './blocked.ts';
import { creditWords } from './credit-words.ts';

const mailAddress = /(?<![^\s<>()@,;:"'])[^\s<>()@,;:"']+@[a-z0-9-]+(?:\.[a-z0-9-]+)+/gi;

/** Why an account takes no turns for now, such as "at its limit until 14:00". */
export function accountHoldText(account: Account, now: number, zone?: string, model?: string): string | undefined {
  if (!account.enabled) return account.hold?.reason === 'billing' ? billingHoldText(account, now, zone) : undefined;
  const broken = brokenText(account);
  if (broken) return broken;
  const blocked = coolingState(account, now, model);
  return blocked && `${blocked.limited ? 'at its limit' : 'cooling'} until ${timeOrDayTime(blocked.until, zone, now)}`;
}

/** Of an account that rests in vain, since only a person can mend it; behind its name. */
export function brokenText(account: Account): string | undefined {
  if (hasRefusedKey(account)) return 'with a refused key';
  return lacksCredit(account) ? creditWords(account, '').state : undefined;
}

export function billingHoldText({ hold }: Account, now: number, zone?: string): string {
  if (hold?.reason !== 'billing') return 'switched off';
  const said = hold.message ? ` – ${cutText(hold.message.replace(mailAddress, '[address]'), 120)}` : '';
  return `switched off: payment problem (billing) since ${timeOrDayTime(hold.since, zone, now)}${said}`;
}
