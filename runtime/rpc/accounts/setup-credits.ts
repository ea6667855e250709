import { throwBadRequest } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { setupAgent } from '../../../common/org/stand-ins.ts';
import type { Account } from '../../../common/records/account.ts';
import { openStatuses } from '../../../common/tasks/task-state.ts';
import { cleanName } from '../../../common/text/clean-name.ts';
import { ownAgents } from '../../org/agents/own-agents.ts';
import type { Handler } from '../registrar.ts';

const origin = { source: 'system', label: 'API credits' };
const plansWithCredits = ['ultra', 'max', 'team'];

/** At most one such to-do is open for each plan. */
export const setupCredits: Handler<'accounts.setupCredits'> = (params, { services }) => {
  const { accounts, tasks, agents } = services;
  const account = accounts.get(params.id);
  if (account?.provider !== 'claude' || account.auth !== 'cli') {
    throwBadRequest('Only a Claude Code plan has monthly API credits to set up.');
  }
  const plan = cleanName(account.label, account.email);
  const title = `Set up the monthly API credits of ${plan}`;
  // Two plans may have one name.
  const [open] = tasks
    .list({ status: openStatuses, search: 'Set up the monthly API credits' })
    .filter((task) => task.origin?.label === origin.label && task.title === title)
    .filter(({ notes }) => !account.email || notes?.includes(account.email));
  if (open) return { taskId: open.id, assignee: agents.get(open.assigneeId ?? '')?.name ?? 'Your manager' };

  const agent =
    setupAgent(ownAgents(services)) ?? throwBadRequest('No agent can take this on right now – paste the key yourself.');
  const notes = creditNotes(account, plan);
  const task = tasks.create({
    title,
    notes,
    origin,
    assigneeKind: 'agent',
    assigneeId: agent.id,
    priority: 1,
    createdBy: humanId,
  });
  return { taskId: task.id, assignee: agent.name };
};

function creditNotes(account: Account, plan: string): string {
  const credits = plansWithCredits.includes(account.plan?.trim().toLowerCase() ?? '');
  const who = account.email ?? `the account of the plan "${plan}"`;
  const createKey =
    'create a key named "Tamsel" on the API keys page of the Console (https://console.anthropic.com/settings/keys)';
  return [
    credits
      ? `Please set up the monthly API credits of my Claude plan "${plan}" in Tamsel, so the team goes on with them once the plan runs out.`
      : `Please give my Claude plan "${plan}" an Anthropic API key as reserve in Tamsel (this plan includes no monthly API credits, so the key is billed per use).`,
    credits
      ? `In the Claude web app, Settings › Billing › API credits (https://claude.ai/settings/billing) links a Console organization with "Link organization" (once; a change goes through Anthropic support). In that organization, ${createKey}.`
      : `To do so, ${createKey}.`,
    `Before every step that cannot be undone ${credits ? '("Link organization", creating the key)' : '(creating the key)'}, check that this to-do is still open (tasks.list) and that the web app and the Console are signed in as ${who}. When the to-do is no longer open or another account is signed in, stop and ask me instead of going on.`,
    `Store the key straight from the page into the secrets catalog with browser.save_secret, so its value never appears in plain text. Sign in with the stored login of ${who} and the 2FA code from the authenticator app on my phone; if no such login is stored, ask me rather than using another account.`,
    `Then add it: accounts.add {provider: "anthropic", label: "${plan} · API credits", apiKey: "secret://<its id>"}${credits ? ', and switch on its plan credits (accounts.update {credits: true})' : ''}.`,
    'Only a step only I can do becomes a short to-do for me, with what you already tried.',
  ].join('\n');
}
