import type { Account } from '../../../../../common/records/account.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { rpc } from '../../../foundation/link/rpc.ts';
import { askToRemove } from '../accounts/account-actions.ts';
import { accountIcon, notAnsweringText, stateLabel, stateTone } from '../accounts/account-state.ts';
import type { ConnectionDraft } from '../add-connection/connection-draft.ts';
import { draftOfAccount } from '../add-connection/connection-draft.ts';

/** A key or a server, as short as the first run shows it. */
export function ConnectionRow({
  account,
  onEnterAgain,
}: {
  account: Account;
  onEnterAgain(draft: ConnectionDraft): void;
}) {
  const [busy, run] = useBusyAction();
  const problem = notAnsweringText(account);
  const draft = problem && draftOfAccount(account);
  const remove = (): unknown => (problem ? rpc.call('accounts.remove', { id: account.id }) : askToRemove(account));
  return (
    <SettingsRow
      icon={accountIcon(account)}
      label={account.label}
      hint={
        <span role="status" class={`toned tone-${problem ? 'error' : stateTone(account, Date.now())}`}>
          {problem ?? stateLabel(account)}
        </span>
      }
    >
      {draft && (
        <Button disabled={busy} onClick={() => onEnterAgain(draft)}>
          Enter again
        </Button>
      )}
      <Button variant="ghost" disabled={busy} onClick={() => run(remove)}>
        Remove
      </Button>
    </SettingsRow>
  );
}
