import type { ResetOutcome } from '../../../../../common/records/account.ts';
import { Button } from '../../../controls/button.tsx';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { comingTime } from '../../../controls/time-texts.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import type { AccountControls } from './account-controls.ts';

const outcomeToasts: Record<ResetOutcome, Parameters<typeof showToast>[0]> = {
  reset: { title: 'Limits reset', body: 'The plan has its full quota again.' },
  nothingToReset: { title: 'Nothing to reset', body: 'No limit is used yet; the reset stays banked.', tone: 'error' },
  noCredit: { title: 'No reset left', body: 'This plan has no banked reset any more.', tone: 'error' },
  alreadyRedeemed: { title: 'Reset already used', body: 'It was redeemed somewhere else.', tone: 'error' },
};

/** Redeems one of the limit resets that a ChatGPT plan has banked. */
export function ResetButton({ account: { id, label, limits }, disabled, run }: AccountControls) {
  const { available = 0, credits: [next] = [] } = limits?.resets ?? {};
  if (available < 1) return null;

  async function redeem(): Promise<void> {
    const sure = await confirmDialog({
      title: `Use a reset for ${label}?`,
      body: "The plan's limits start afresh, and one banked reset is gone. This cannot be undone.",
      confirmLabel: 'Use reset',
    });
    if (sure) showToast(outcomeToasts[(await rpc.call('accounts.useReset', { id, creditId: next?.id })).outcome]);
  }

  const expiry = next?.expiresAt ? `, expires ${comingTime(next.expiresAt)}` : '';
  return (
    <Button
      title={next && `Next: ${next.title ?? 'a reset'}${expiry}`}
      disabled={disabled}
      onClick={() => run(redeem, 'Could not use the reset')}
    >
      Use reset ({available})
    </Button>
  );
}
