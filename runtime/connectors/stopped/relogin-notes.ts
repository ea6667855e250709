import { isPlanProvider, providerName } from '../../../common/models/providers.ts';
import type { Account } from '../../../common/records/account.ts';
import { cleanName } from '../../../common/text/clean-name.ts';

const reloginReasons = {
  no_account: 'No other model account can run the team right now, so the agents wait for it.',
  capped: 'The team tried to sign it in again 3 times today without success.',
  in_vain: 'An agent tried to sign it in and could not.',
  no_agent: 'No agent can take over the sign-in right now.',
};

export function reloginAgentNotes(account: Account, device?: string): string {
  return [
    `${signedOut(account, device)}, so agents cannot use it until it is signed in again.`,
    `accounts.sign_in with accountId "${account.id}" starts the official ${nameOf(account)} sign-in on this PC${device ? ` (${device})` : ''}; it opens the sign-in page in this PC's default browser. I finish what I can there myself (screen tools, or a colleague in browser or computer mode).`,
    'I sign it in myself, like any work the person gives me: a stored login from the secrets catalog (by its secret:// handle, never its value), a two-factor code from the authenticator app on the linked phone where the person allowed it. Only a step that really only the person can do becomes a short, prepared to-do for them (tasks.add for the person), saying what I already tried – they can also finish it from their phone in Settings › Models.',
    'This task closes itself as soon as the account works again.',
  ].join('\n');
}

export function reloginTodoNotes(account: Account, reason: keyof typeof reloginReasons, device?: string): string {
  return `${signedOut(account, device)}. ${reloginReasons[reason]} Sign in again in Settings › Models${on(device)} – from your phone too; it takes a minute. This to-do closes itself once the account works again.`;
}

function signedOut(account: Account, device?: string): string {
  return `${cleanName(account.label)} (${nameOf(account)}) was signed out${on(device)}`;
}

function nameOf({ provider }: Account): string {
  return isPlanProvider(provider) ? providerName(provider) : provider;
}

function on(device?: string): string {
  return device ? ` on ${device}` : '';
}
