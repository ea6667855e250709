import { errorText } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import type { Account } from '../../../../common/records/account.ts';
import { cleanName } from '../../../../common/text/clean-name.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { errorResult } from '../../../tools/tool-result.ts';
import { inOwnTurn } from '../../../visibility/colleague-turn.ts';

export const signInTool = defineTool({
  name: 'accounts.sign_in',
  description:
    "Starts the official sign-in of a signed-out model account on this PC. It opens in this PC's browser, where I finish it with screen tools; a password or code becomes a to-do for the person.",
  fields: { accountId: is.text(80).schema({ minLength: 1 }).maybe().about('Default the one that needs it.') },
  category: 'account',
  does: 'changes',
  shows: 'inside',
  needs: { gate: 'accounts', byOt: ['accounts.login'] },
  refusedNow: inOwnTurn(({ services }, { accountId }) => {
    const target = signInTarget(services, accountId);
    return typeof target === 'string' ? target : undefined;
  }),
  describe({ accountId }, { services }) {
    const target = signInTarget(services, accountId);
    return typeof target === 'string'
      ? reversibleEffect('Start an account sign-in', 'accounts')
      : reversibleEffect(`Start the sign-in to ${cleanName(target.label)}`, target.provider);
  },
  async run({ accountId }, { services }) {
    const target = signInTarget(services, accountId);
    if (typeof target === 'string') return errorResult(target);
    const { id, state, provider } = target;
    const label = cleanName(target.label);
    if (state !== 'needs_login' && state !== 'error')
      return `${label} is signed in already (state ${state}); nothing to do.`;
    try {
      const { started, url } = await services.accounts.login(id);
      if (started) return startedText(provider, label, url);
    } catch (error) {
      return errorResult(`The sign-in of ${label} could not start: ${cutText(errorText(error), 200)}`);
    }
    return errorResult(
      `${label} (${provider}) has no sign-in this app can start. The person signs in in Settings › Models – I prepare that as a short task for them (tasks.add for the person).`,
    );
  },
});

/** The account, or why there is none. */
function signInTarget({ accounts }: Services, accountId?: string): Account | string {
  const needy = accounts.list().filter(({ enabled, state }) => enabled && state === 'needs_login');
  const list = needy.map((account) => `${account.id} (${cleanName(account.label)}, ${account.provider})`).join('; ');
  if (!accountId) {
    if (needy.length > 1) return `Several accounts need a sign-in – name one with accountId: ${list}.`;
    return needy[0] ?? 'No account needs a sign-in right now.';
  }
  const account = accounts.get(accountId);
  if (!account) return `No account "${accountId}". Accounts needing a sign-in: ${list || 'none'}.`;
  return account.enabled
    ? account
    : `${cleanName(account.label)} is switched off; the person switches it on in Settings › Models.`;
}

function startedText(provider: string, label: string, url?: string): string {
  return [
    `Started the official ${provider} sign-in for ${label} on this PC.`,
    url
      ? `Sign-in page: ${url}`
      : "It opens the sign-in page in this PC's default browser (or a terminal window for CLIs that sign in there).",
    'I finish it there with my screen tools or a colleague in browser or computer mode: a stored login from the secrets catalog goes in by its handle, a 2FA code from the authenticator app on the linked phone where allowed; only a step only the person can do becomes a prepared to-do for them, with what I already tried.',
    'The account is checked automatically when the sign-in ends (within 5 minutes); its sign-in task closes itself once it works.',
  ].join('\n');
}
