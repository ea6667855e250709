import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { rpc } from '../../../foundation/link/rpc.ts';
import { failedWith } from '../../../foundation/link/rpc-error.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { type ShownRequest, viaOf } from './shown-request.ts';

/** Declines what the person sees here, and nothing that has only just come. */
export function DeclineAllRow({ requests, besides }: { requests: readonly ShownRequest[]; besides: boolean }) {
  const [busy, run] = useBusyAction();

  async function decline(): Promise<void> {
    for (const request of requests)
      await rpc.call('remote.decide', { id: request.id, accept: false, via: viaOf(request) }).catch((error) => {
        // It has ended by itself meanwhile.
        if (!failedWith(error, 'not_found')) throw error;
      });
  }

  return (
    <SettingsRow
      label={`${requests.length} ${besides ? 'other ' : ''}devices ask to join`}
      hint="Accept only one that shows the same code"
    >
      {canCall('remote.decide') && (
        <Button busy={busy} onClick={() => run(decline, 'Could not decline')}>
          Decline all
        </Button>
      )}
    </SettingsRow>
  );
}
