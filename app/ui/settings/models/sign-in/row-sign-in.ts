import { hasAnswered } from '../../../../../common/models/accounts/blocked.ts';
import { signsInByTerminal } from '../../../../../common/models/coding-agents.ts';
import type { AccountProvider } from '../../../../../common/models/providers.ts';
import { isPlanProvider, providerName } from '../../../../../common/models/providers.ts';
import type { Account, SignInStart } from '../../../../../common/records/account.ts';
import { minuteMs } from '../../../../../common/time/durations.ts';
import { listen } from '../../../controls/listen.ts';
import { runOrNotify, showToast } from '../../../controls/notices/toasts.ts';
import { clearSignInFailure } from '../../../data/models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { isPcWindow, openOutside } from '../../../foundation/platform.ts';
import { findAccount } from '../accounts/account-actions.ts';
import { stateLabel } from '../accounts/account-state.ts';
import { needsSignIn } from '../accounts/plans.ts';
import { openSignInSheet, setupView } from './sign-in-state.ts';

const watchMs = 30 * minuteMs;

/** By account id, what ends the wait for a sign-in in a terminal. */
const terminalWatchers = new Map<string, () => void>();

export async function signInAccount(account: Account): Promise<void> {
  const { id, provider } = account;
  clearSignInFailure(id);
  if (setupView.value?.tone === 'error' && setupView.value.accountId === id) setupView.value = undefined;
  const answer = await runOrNotify(() => rpc.call('accounts.login', { id }), 'Could not start sign-in');
  // Codex and Claude Code open the browser by themselves.
  if (answer?.url && !isPlanProvider(provider)) openOutside(answer.url);
  if (answer?.started) signInFeedback(account, answer);
}

export async function addLogin(login: { provider: AccountProvider; detected?: true }): Promise<void> {
  const added = await rpc.call('accounts.add', login);
  if (needsSignIn(added)) signInFeedback(added, { ...added, url: added.signInUrl });
  else showToast({ title: `${providerName(login.provider)}: ${stateLabel(added)}` });
}

function signInFeedback({ id, provider }: Account, answer: Omit<SignInStart, 'started'>): void {
  if (openSignInSheet(id, answer)) return;
  showToast({ title: 'Sign-in started', body: whereToFinish(provider) });
  if (signsInByTerminal(provider)) watchTerminal(id);
}

function whereToFinish(provider: AccountProvider): string {
  const opened = `window that opened${isPcWindow ? '' : ' on your PC'}`;
  if (provider === 'copilot')
    return `In the terminal ${opened}, type /login and follow the steps, then come back here.`;
  if (provider === 'grok-cli')
    return `In the terminal ${opened}, sign in with your SuperGrok or X Premium+ account, then come back here.`;
  return signsInByTerminal(provider)
    ? `Finish sign-in in the terminal ${opened}, then come back here.`
    : `Finish it in the ${opened}.`;
}

/** A terminal tells nobody when it is done, so the account is looked at whenever the person comes back. */
function watchTerminal(id: string): void {
  const until = Date.now() + watchMs;
  let checking = false;
  const stop: () => void = listen(window, 'focus', async () => {
    const before = findAccount(id);
    if (!before || before.state === 'disabled' || Date.now() > until) return stop();
    if (checking) return;
    checking = true;
    if (!hasAnswered(before)) await rpc.call('accounts.detect', {}).catch(() => {});
    checking = false;
    const account = findAccount(id);
    if (!account || !hasAnswered(account)) return;
    stop();
    showToast({ title: `${account.label} signed in` });
  });
  terminalWatchers.get(id)?.();
  terminalWatchers.set(id, stop);
}
