import { hasRefusedKey, lacksCredit, usableNow } from '../../../common/models/accounts/blocked.ts';
import { creditWords } from '../../../common/models/accounts/credit-words.ts';
import { runnableAccounts } from '../../../common/models/accounts/runnable-accounts.ts';
import { isPlanProvider, providerName } from '../../../common/models/providers.ts';
import { isManager } from '../../../common/org/agent-role.ts';
import { isAgentPaused } from '../../../common/org/is-agent-paused.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { cleanName } from '../../../common/text/clean-name.ts';
import type { Services } from '../../services.ts';
import type { Connection, ConnectionWatch, ConnectionWork, EarlierWork } from './connection-watch.ts';
import { personTodo } from './connection-watch.ts';

const reloginReasons = {
  no_account: 'No other model account can run the team right now, so the agents wait for it.',
  capped: 'The team tried to sign it in again 3 times today without success.',
  in_vain: 'An agent tried to sign it in and could not.',
  no_agent: 'No agent can take over the sign-in right now.',
};

type Needs = Pick<Services, 'accounts' | 'agents' | 'bus' | 'clock' | 'pcs'>;

const maxAgentTries = 3;
const place = '[Settings › Models](#/settings/models)';

export function watchAccounts(services: Needs): ConnectionWatch {
  const { accounts, bus } = services;
  return {
    follow(changed) {
      const stops = [bus.on('account.upserted', changed), bus.on('account.removed', changed)];
      return () => {
        for (const stop of stops) stop();
      };
    },
    tryAgain: (id) => accounts.tryAgain(id),
    list: () =>
      accounts.list().map((account) => ({
        kind: 'account',
        id: account.id,
        name: cleanName(account.label),
        state: stateOf(services, account),
        work: (before) => workOf(services, account, before),
      })),
  };
}

function stateOf({ accounts, clock }: Needs, account: Account): Connection['state'] {
  if (!account.enabled) return account.hold?.reason === 'billing' ? 'stopped' : 'off';
  if (lacksCredit(account) || hasRefusedKey(account)) return 'stopped';
  // Whoever signed out on purpose needs no reminder.
  if (account.state === 'needs_login') return accounts.signOuts.byPerson(account) ? undefined : 'stopped';
  return account.state !== 'unknown' && usableNow(account, clock.now()) ? 'works' : undefined;
}

function workOf(services: Needs, account: Account, before: EarlierWork): ConnectionWork {
  const label = cleanName(account.label);
  if (lacksCredit(account)) {
    const { todo, why, remedy } = creditWords(account, label);
    return personTodo({
      title: todo,
      why: `${why}, so agents work on other models, or wait`,
      remedy: `${remedy}, then write to an agent: that tries it at once.`,
    });
  }
  if (!account.enabled && account.hold) {
    const remedy = `Agents no longer use it. After fixing the payment with the provider, switch it on again in ${place}.`;
    const why = account.hold.message || `The provider refused ${label} for a payment problem`;
    return personTodo({ title: `Payment problem: ${label} is switched off`, why, remedy, isOff: true });
  }
  if (account.auth !== 'cli' || !isPlanProvider(account.provider)) {
    const remedy = `Agents cannot use it until it has a new key or sign-in: ${place}.`;
    return personTodo({ title: `Connect ${label} again`, why: `${label} no longer lets Tamsel in`, remedy });
  }
  return signInWork(services, account, before);
}

/** An agent signs it in, while another account lets one work and not too many have tried; else the person does. */
function signInWork({ accounts, agents, clock, pcs }: Needs, account: Account, before: EarlierWork): ConnectionWork {
  const title = `Sign in to ${cleanName(account.label)} again`;
  const now = clock.now();
  const teamCanRun = runnableAccounts(accounts.list()).some(
    (other) => other.id !== account.id && usableNow(other, now),
  );
  const mayTry = before.inVain ? 'in_vain' : before.tries < maxAgentTries ? 'no_agent' : 'capped';
  const reason = teamCanRun ? mayTry : 'no_account';
  // The login lapsed on this PC, and its sign-in opens here alone.
  const here = agents.list().filter(({ id }) => !pcs.agentElsewhere(id));
  const agent = reason === 'no_agent' ? reloginAgent(here) : undefined;
  const device = pcs.nameOf();
  return agent
    ? { title, notes: reloginAgentNotes(account, device), assigneeKind: 'agent', assigneeId: agent.id, priority: 1 }
    : { title, notes: reloginTodoNotes(account, reason, device), assigneeKind: 'human' };
}

function reloginAgent(agents: Agent[]): Agent | undefined {
  const awake = agents.filter((agent) => !isAgentPaused(agent));
  const leads = awake.filter((agent) => isManager(agent, agents));
  return (
    leads.find(({ managerId }) => !managerId) ?? leads[0] ?? awake.find(({ mode }) => mode === 'computer') ?? awake[0]
  );
}

function reloginAgentNotes(account: Account, device?: string): string {
  return [
    `${signedOut(account, device)}, so agents cannot use it until it is signed in again.`,
    `accounts.sign_in with accountId "${account.id}" starts the official ${nameOf(account)} sign-in on this PC${device ? ` (${device})` : ''}; it opens the sign-in page in this PC's default browser. I finish what I can there myself (screen tools, or a colleague in browser or computer mode).`,
    'I sign it in myself, like any work the person gives me: a stored login from the secrets catalog (by its secret:// handle, never its value), a two-factor code from the authenticator app on the linked phone where the person allowed it. Only a step that really only the person can do becomes a short, prepared to-do for them (tasks.add for the person), saying what I already tried – they can also finish it from their phone in Settings › Models.',
    'This task closes itself as soon as the account works again.',
  ].join('\n');
}

function reloginTodoNotes(account: Account, reason: keyof typeof reloginReasons, device?: string): string {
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
