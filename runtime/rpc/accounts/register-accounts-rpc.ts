import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { trimmed } from '../../../common/json.ts';
import { accountMethods } from '../../../common/methods/accounts.ts';
import { githubMethods } from '../../../common/methods/github.ts';
import { defaultBaseUrl } from '../../../common/models/provider-catalog.ts';
import { setupAgent } from '../../../common/org/stand-ins.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Task } from '../../../common/records/task.ts';
import { callingAgentId, isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { secretHandle, secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { isTamselsOwn } from '../../../common/secrets/secret-uses.ts';
import { openStatuses } from '../../../common/tasks/task-state.ts';
import { cleanName } from '../../../common/text/clean-name.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { keySecretId } from '../../models/accounts/keys/key-secrets.ts';
import { tryAccount } from '../../models/accounts/try/try-account.ts';
import type { AccountPatch } from '../../models/accounts/update-account.ts';
import { ownAgents } from '../../org/agents/own-agents.ts';
import { type AgentNeed, passesSecretOn } from '../../security/agent-need.ts';
import { siteRefusal } from '../../security/secrets/foreign-site.ts';
import { rulesOfKind } from '../../security/secrets/kind-rules.ts';
import { secretRefusal } from '../../security/secrets/secret-refusal.ts';
import { usesOfSecrets } from '../../security/secrets/uses-of-secrets.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { personName } from '../../visibility/member-names.ts';
import { leadsCompany } from '../../visibility/partner.ts';
import { personOfCall } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

/** A test with a handle sends a stored secret to a server of the caller's choice. */
const openUnlessStoredKey: AgentNeed = ({ apiKey }) => (secretIdOf(trimmed(apiKey)) ? 'accounts' : 'open');

const origin = { source: 'system', label: 'API credits' };
const plansWithCredits = ['ultra', 'max', 'team'];

/** At most one such to-do is open for each plan. */
const setupCredits: Handler<'accounts.setupCredits'> = (params, context) => {
  const { services } = context;
  const { accounts, tasks, agents, clock } = services;
  const account = accounts.get(params.id);
  if (account?.provider !== 'claude' || account.auth !== 'cli') {
    throwBadRequest('Only a Claude Code plan has monthly API credits to set up.');
  }
  const about = `credits:${account.id}:`;
  const plan = cleanName(account.label, account.email);
  const title = `Set up the monthly API credits of ${plan}`;
  // Versions before 0.3.60 and other PCs give none an id.
  const isNamed = ({ id, title: of, notes }: Task) =>
    of === title && !tasks.repo.clientIdOf(id) && (!account.email || notes.includes(account.email));
  // The owner and their partners have the same accounts.
  const open =
    tasks.repo.openAbout(about).find(({ createdBy }) => leadsCompany(services, createdBy)) ??
    tasks.repo.list({ status: openStatuses, search: title }).find(isNamed);
  if (open) return { taskId: open.id, assignee: agents.get(open.assigneeId ?? '')?.name ?? 'Your manager' };

  const agent =
    setupAgent(ownAgents(services)) ?? throwBadRequest('No agent can take this on right now – paste the key yourself.');
  const work = {
    title,
    notes: creditNotes(account, plan),
    origin,
    assigneeKind: 'agent',
    assigneeId: agent.id,
    priority: 1,
    createdBy: personOfCall(context),
  } as const;
  const task = tasks.create(work, { clientId: `${about}${clock.now()}` });
  return { taskId: task.id, assignee: agent.name };
};

const ownServerAction = 'Saying whose server this is';

const listAccounts: Handler<'accounts.list'> = (_, { services }) => services.accounts.list();

const countRunningTurns: Handler<'accounts.running'> = (_, { services }) =>
  Object.fromEntries(services.turns.accountsInUse());

const detectAccounts: Handler<'accounts.detect'> = ({ force }, { services }) => services.accounts.detect(force);

const listUsage: Handler<'usage.list'> = ({ refresh }, { services }) => services.accounts.usage(refresh);

const connectAccount: Handler<'accounts.add'> = (params, context) => {
  const { envVar, detected } = params;
  if (detected) requireOwnClick(context, 'Adding a found sign-in again');
  const { provider, label, apiKey, baseUrl, ownServer } = params;
  if (ownServer !== undefined) requireOwnClick(context, ownServerAction);
  const fields = { provider, label, apiKey, baseUrl, envVar, detected, ownServer };
  guardStoredKey(context, fields);
  return context.services.accounts.add(fields, { away: context.scope.kind === 'device' });
};

/** What the person alone changes of an account, by their own click: always, or when it is switched on. */
const ownClicks: Record<keyof AccountPatch, 'none' | { for: 'any' | 'on'; action: string }> = {
  label: 'none',
  priority: 'none',
  enabled: 'none',
  credits: 'none',
  extraUsage: { for: 'on', action: "Allowing a plan's extra usage" },
  thisPcOnly: { for: 'any', action: 'Choosing where a sign-in is used' },
  ownServer: { for: 'any', action: ownServerAction },
  planVoice: { for: 'on', action: 'Using a ChatGPT plan for calls' },
};

const changeAccount: Handler<'accounts.update'> = ({ id, ...patch }, context) => {
  for (const [name, click] of Object.entries(ownClicks)) {
    const value = patch[name as keyof AccountPatch];
    if (click !== 'none' && (click.for === 'on' ? value : value !== undefined)) requireOwnClick(context, click.action);
  }
  return context.services.accounts.update(id, patch);
};

const disconnectAccount: Handler<'accounts.remove'> = async ({ id }, { services }) => {
  await services.accounts.remove(id);
  return { ok: true };
};

const usePlanReset: Handler<'accounts.useReset'> = async ({ id, creditId }, { services }) => ({
  outcome: await services.accounts.useReset(id, creditId),
});

const testEndpoint: Handler<'accounts.test'> = ({ provider, baseUrl, apiKey }, context) => {
  guardStoredKey(context, { provider, baseUrl, apiKey });
  return context.services.accounts.test(provider, baseUrl, apiKey);
};

const checkAccount: Handler<'accounts.check'> = async ({ id }, { services: { accounts } }) => {
  accounts.endRest(accounts.require(id).id);
  await accounts.checkNow(id);
  return accounts.require(id);
};

const runAccountTest: Handler<'accounts.try'> = ({ id }, { services }) => tryAccount(services, id);

const useFoundLogin: Handler<'accounts.useFound'> = ({ key, thisPcOnly }, { services }) =>
  services.accounts.found.useFound(key, { thisPcOnly });

const declineFoundLogin: Handler<'accounts.declineFound'> = async ({ key }, { services }) => {
  await services.accounts.found.declineFound(key);
  return { ok: true };
};

const startSignIn: Handler<'accounts.login'> = ({ id }, { scope, services }) =>
  services.accounts.login(id, { page: isOwnWindowOrDevice(scope), away: scope.kind === 'device' });

const handOverSignInCode: Handler<'accounts.loginCode'> = ({ id, code }, { services }) =>
  services.accounts.loginCode(id, code);

const signOut: Handler<'accounts.logout'> = async ({ id }, { services }) => {
  await services.accounts.logout(id);
  return { ok: true };
};

const installCli: Handler<'accounts.install'> = async ({ provider }, { services }) => {
  await services.accounts.install(provider);
  return { ok: true };
};

export const registerAccountsRpc = registrar(accountMethods, {
  'accounts.list': { agent: 'open', secure: true, run: listAccounts },
  'accounts.running': { agent: 'open', secure: true, run: countRunningTurns },
  'accounts.detect': { agent: 'open', secure: true, run: detectAccounts },
  'accounts.add': { agent: 'accounts', secure: true, lasts: passesSecretOn, run: connectAccount },
  'accounts.update': { agent: 'accounts', secure: true, run: changeAccount },
  'accounts.setupCredits': { agent: 'person', secure: true, lasts: false, run: setupCredits },
  'accounts.useFound': { agent: 'person', secure: true, lasts: false, run: useFoundLogin },
  'accounts.declineFound': { agent: 'person', secure: true, lasts: false, run: declineFoundLogin },
  'accounts.login': { agent: 'accounts', secure: true, run: startSignIn },
  'accounts.loginCode': { agent: 'accounts', secure: true, run: handOverSignInCode },
  'accounts.logout': { agent: 'accounts', secure: true, run: signOut },
  'accounts.remove': { agent: 'accounts', secure: true, run: disconnectAccount },
  'accounts.install': { agent: 'accounts', secure: true, run: installCli },
  'accounts.check': { agent: 'accounts', secure: true, run: checkAccount },
  'accounts.try': { agent: 'accounts', secure: true, run: runAccountTest },
  'accounts.useReset': { agent: 'accounts', secure: true, run: usePlanReset },
  'accounts.test': { agent: openUnlessStoredKey, secure: true, lasts: passesSecretOn, run: testEndpoint },
  'usage.list': { agent: 'open', run: listUsage },
});

export const registerGithubRpc = registrar(githubMethods, {
  'github.status': { agent: 'open', run: (_, { services }) => services.github.view() },
  'github.signIn': { agent: 'accounts', secure: true, run: (_, { services }) => services.github.begin() },
  'github.signOut': { agent: 'accounts', secure: true, run: (_, { services }) => services.github.signOut() },
});

/** `action` opens the sentence of the refusal. */
function requireOwnClick({ scope }: RpcContext, action: string): void {
  if (isOwnWindowOrDevice(scope)) return;
  throw new OstrelError(
    'forbidden',
    `${action} is the person's own click – an agent or a script cannot do it for them.`,
  );
}

function creditNotes(account: Account, plan: string): string {
  const credits = plansWithCredits.includes(account.plan?.trim().toLowerCase() ?? '');
  const who = account.email ?? `the account of the plan "${plan}"`;
  const createKey =
    'create a key named "Tamsel" on the API keys page of the Console (https://console.anthropic.com/settings/keys)';
  const key = { provider: 'anthropic', label: `${plan} · API credits`, apiKey: 'secret://<its id>' };
  // A shell would take an apostrophe for the end.
  const params = JSON.stringify(key).replaceAll("'", '\\u0027');
  return [
    credits
      ? `Please set up the monthly API credits of my Claude plan "${plan}" in Tamsel, so the team goes on with them once the plan runs out.`
      : `Please give my Claude plan "${plan}" an Anthropic API key as reserve in Tamsel (this plan includes no monthly API credits, so the key is billed per use).`,
    credits
      ? `In the Claude web app, Settings › Billing › API credits (https://claude.ai/settings/billing) links a Console organization with "Link organization" (once; a change goes through Anthropic support). In that organization, ${createKey}.`
      : `To do so, ${createKey}.`,
    `Before every step that cannot be undone ${credits ? '("Link organization", creating the key)' : '(creating the key)'}, check that this to-do is still open (tasks.list) and that the web app and the Console are signed in as ${who}. When the to-do is no longer open or another account is signed in, stop and ask me instead of going on.`,
    `Store the key straight from the page into the secrets catalog with browser.save_secret, so its value never appears in plain text. Sign in with the stored login of ${who} and the 2FA code from the authenticator app on my phone; if no such login is stored, ask me rather than using another account.`,
    `Then add it: ot call accounts.add '${params}'${credits ? `, and switch on its plan credits: ot call accounts.update '{"id":"<its id>","credits":true}'` : ''}.`,
    'Only a step only I can do becomes a short to-do for me, with what you already tried.',
  ].join('\n');
}

interface KeyUse {
  provider: string;
  baseUrl?: string;
  apiKey?: string;
}

/**
 * Accounts read their keys in the system's name. So an agent may name only a secret that it could use
 * itself, and one of the app's own only for the server that already gets it.
 */
function guardStoredKey({ scope, services }: RpcContext, use: KeyUse): void {
  const id = secretIdOf(use.apiKey);
  const agentId = callingAgentId(scope);
  const found = id && agentId ? services.secrets.find(id) : undefined;
  if (!agentId || !found) return;
  const { row, group } = found;
  const ref = { id: row.id, kind: row.kind, groupKind: group?.kind, route: (group ?? row).route };
  const server = originOf(use);
  // A key may come from another site than the one that takes it; nobody has such a use for a password.
  const refusal =
    secretRefusal(services.security.current(), ref, agentId, personName(services)) ??
    (rulesOfKind(row.kind).isKey ? undefined : siteRefusal(services, found, tryParseUrl(server ?? '')?.hostname));
  if (refusal) throw new OstrelError('forbidden', refusal);

  const getsItAlready = (account: Account) =>
    keySecretId(account.secretId ?? '') === id && originOf(account) === server;
  if (!isTamselsOwn(usesOfSecrets(services).get(row.id)) || (server && services.accounts.list().some(getsItAlready)))
    return;
  throw new OstrelError(
    'forbidden',
    `${secretHandle(row.id)} is a secret that Tamsel itself uses. Only the person can send it to another server.`,
  );
}

function originOf({ provider, baseUrl }: KeyUse): string | undefined {
  return tryParseUrl(baseUrl?.trim() || defaultBaseUrl(provider) || '')?.origin;
}
