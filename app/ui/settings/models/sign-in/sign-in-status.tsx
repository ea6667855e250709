import { useEffect } from 'preact/hooks';
import type { Account } from '../../../../../common/records/account.ts';
import { Button } from '../../../controls/button.tsx';
import { accountList } from '../../../data/models.ts';
import { isSignedIn } from '../accounts/plans.ts';
import type { Detection } from '../setup-list/use-detection.ts';
import { openSignInPage, planSignIn } from './plan-sign-in.ts';
import type { SetupView } from './sign-in-state.ts';
import { runningPlan, setupView } from './sign-in-state.ts';

export function SignInStatus({ detection }: { detection: Detection }) {
  const view = setupView.value;
  const idle = runningPlan.value === undefined;
  const mended = idle && view?.tone === 'error' && accountList.value.some((account) => mends(account, view));
  useEffect(() => {
    if (mended) setupView.value = undefined;
  }, [mended]);

  if (!view) return null;
  return (
    <div class="line wrap">
      <p role="status" class={view.tone ? `grow toned tone-${view.tone}` : 'grow muted'} title={view.text}>
        {view.text}
      </p>
      {view.url && (
        <button type="button" class="link touch-target" onClick={() => openSignInPage(view)}>
          Open sign-in page
        </button>
      )}
      {view.retry && idle && <Button onClick={() => planSignIn(view.provider, detection)}>Start again</Button>}
    </div>
  );
}

/** An error is over when the account that it is about has been signed in some other way. */
function mends(account: Account, { accountId, provider }: SetupView): boolean {
  return isSignedIn(account) && (accountId ? account.id === accountId : account.provider === provider);
}
