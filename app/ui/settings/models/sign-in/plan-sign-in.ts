import { errorText } from '../../../../../common/errors.ts';
import { providerName } from '../../../../../common/models/providers.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { minuteMs } from '../../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../../common/time/wait-at-most.ts';
import { listen } from '../../../controls/listen.ts';
import { accountList, clearSignInFailure, signInFailures } from '../../../data/models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { openOutside } from '../../../foundation/platform.ts';
import { findAccount } from '../accounts/account-actions.ts';
import type { ButtonPlan } from '../accounts/plans.ts';
import { isSignedIn, planBrands, planName } from '../accounts/plans.ts';
import { watchAccount } from '../accounts/watch-account.ts';
import type { Detection } from '../setup-list/use-detection.ts';
import type { SetupView } from './sign-in-state.ts';
import { openSignInSheet, runningPlan, setupView } from './sign-in-state.ts';

// One click connects a plan: install its CLI, add the account, and wait until that is signed in.

const installDeadlineMs = 6 * minuteMs;
const startDeadlineMs = 3 * minuteMs;

type Step = Omit<SetupView, 'provider'>;

let current: AbortController | undefined;

/** A new flow cancels the running one, which shows nothing more. */
export async function planSignIn(
  provider: ButtonPlan,
  { report, scan }: Pick<Detection, 'report' | 'scan'>,
): Promise<void> {
  current?.abort();
  current = new AbortController();
  const { signal } = current;
  const show = (step: Step) => {
    if (!signal.aborted) setupView.value = { provider, ...step };
  };
  runningPlan.value = provider;
  try {
    if (report?.clis.some((cli) => cli.provider === provider && !cli.path)) await install(provider, show);
    if (!signal.aborted) show(await signIn(provider, show, signal));
  } catch (error) {
    show({ text: errorText(error), tone: 'error' });
  }
  if (signal.aborted) return;
  runningPlan.value = undefined;
  void scan(true);
}

/** The address that a CLI printed first may have run out. */
export async function openSignInPage({ accountId, url }: SetupView): Promise<void> {
  const fresh = accountId ? await rpc.call('accounts.login', { id: accountId }).catch(() => undefined) : undefined;
  openOutside(fresh?.url ?? url ?? '');
}

async function install(provider: ButtonPlan, show: (step: Step) => void): Promise<void> {
  show({ text: `Installing the ${planBrands[provider]} connection… (1–2 min)` });
  await answerInTime(rpc.call('accounts.install', { provider }), installDeadlineMs, {
    late: `Connecting your ${planName(provider)} took too long. Check your connection and try again.`,
    failed: `Could not install ${providerName(provider)}.`,
  });
}

/** Gives the last step. */
async function signIn(provider: ButtonPlan, show: (step: Step) => void, cancelled: AbortSignal): Promise<Step> {
  const workedBefore = accountList.value.filter(isSignedIn).map(({ id }) => id);
  const authorize = provider === 'claude' ? ' Claude asks you to "Authorize" – click it, then come back here.' : '';
  const text = `Finish signing in in your browser…${authorize}`;
  show({ text });
  const failuresBefore = signInFailures.value;
  const added = await answerInTime(rpc.call('accounts.add', { provider }), startDeadlineMs, {
    late: `${providerName(provider)} did not start its sign-in in time – try again.`,
    failed: 'Could not start the sign-in – try again.',
  });
  cancelled.throwIfAborted();
  const { id, signInUrl: url } = added;
  if (signInFailures.value[id] === failuresBefore[id]) clearSignInFailure(id);
  const done = (account: Account): Step => ({
    tone: 'ok',
    text: workedBefore.includes(account.id) ? alreadyHere(account) : `${planBrands[provider]} account signed in`,
  });
  const now = findAccount(id) ?? added;
  if (isSignedIn(now)) return done(now);

  openSignInSheet(id, { ...added, url });
  show({ text, url, accountId: id });
  function outcome(account: Account | undefined): Step | undefined {
    const failure = signInFailures.value[id];
    if (account && isSignedIn(account)) return done(account);
    return failure && { text: failure.message, tone: 'error', accountId: id, retry: true };
  }
  let twin: string | undefined;
  const stops = [
    listen(window, 'focus', () => rpc.call('accounts.detect', {}).catch(() => {})),
    rpc.on('account.removed', (gone) => {
      if (gone.id === id) twin = gone.twinOf;
    }),
  ];
  const last = await watchAccount(id, outcome, cancelled).finally(() => {
    for (const stop of stops) stop();
  });
  const kept = twin && findAccount(twin);
  return last ?? (kept ? done(kept) : { text: 'The sign-in was removed – try again.', tone: 'error' });
}

function alreadyHere({ provider, label }: Account): string {
  return provider === 'antigravity'
    ? 'Already signed in – Antigravity keeps one Google account per PC.'
    : `That is the account of “${label}”, which is connected already. For another one, choose it on the sign-in page.`;
}

/** A deadline ends only the page's waiting; the runtime goes on. */
async function answerInTime<Answer>(
  call: Promise<Answer>,
  ms: number,
  texts: { late: string; failed: string },
): Promise<Answer> {
  const inTime = await waitAtMost(ms, call).catch((error) =>
    Promise.reject(new Error(errorText(error) || texts.failed)),
  );
  if (!inTime) throw new Error(texts.late);
  return call;
}
