import { useState } from 'preact/hooks';
import { groupDigits } from '../../../../../common/devices/pair-code.ts';
import type { RelayState } from '../../../../../common/devices/relay-state.ts';
import type { PairingState } from '../../../../../common/records/pairing.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { Button } from '../../../controls/button.tsx';
import { copyText } from '../../../controls/copy-text.ts';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { makeNewCompanyId } from './new-company-id.ts';
import { QrCode } from './qr-code.tsx';

type Which = 'companyId' | 'myId';

const labels: Record<Which, string> = { companyId: 'Company ID', myId: 'My ID' };

interface CompanyIdRowsProps extends Pick<PairingState, 'self' | 'place'> {
  relay: RelayState | undefined;
}

export function CompanyIdRows({ self, place = '', relay }: CompanyIdRowsProps) {
  const [open, setOpen] = useState<Which>();
  // A new ID has a new picture.
  const qr = useLoad(async () => (open ? rpc.call('remote.qr') : undefined), [open, self.companyId, self.myId, place]);
  const [busy, run] = useBusyAction();
  const hints: Record<Which, string> = {
    companyId: !self.findable
      ? 'This device takes no join requests (settings.json devices.findable)'
      : presentTexts([
          'Colleagues enter it on their devices to join the company',
          self.ceo ? reachText(relay) : 'a PC of the company’s owner lets them in',
        ]).join(' · '),
    myId: 'For another device of yours: enter it there, or scan its QR',
  };

  async function replace(): Promise<void> {
    const body =
      'Only for someone who left on bad terms: every device of the company takes the new ID, the old one stops working. Devices in the company stay; give the new ID to anyone who should still join.';
    const title = 'Make a new Company ID?';
    if (!(await confirmDialog({ title, body, confirmLabel: 'New Company ID', danger: true }))) return;
    await run(makeNewCompanyId);
  }

  return (
    <>
      {(['myId', 'companyId'] as const).map((which) => {
        const code = self[which] && self[which] + place;
        return (
          code && (
            <SettingsRow
              key={which}
              label={labels[which]}
              hint={open === which && qr.error ? <span class="toned tone-error">{qr.error}</span> : hints[which]}
              below={
                open === which &&
                !qr.error && <QrCode label={labels[which]} code={qr.data?.[which]} onOpened={qr.reload} />
              }
            >
              <b class="company-code">{groupDigits(code)}</b>
              <Button
                aria-label={`Copy ${labels[which]}`}
                onClick={() => copyText(groupDigits(code), `${labels[which]} copied`)}
              >
                Copy
              </Button>
              {canCall('remote.qr') && (
                <Button
                  aria-label={`QR of ${labels[which]}`}
                  aria-pressed={open === which}
                  onClick={() => setOpen(open === which ? undefined : which)}
                >
                  QR
                </Button>
              )}
            </SettingsRow>
          )
        );
      })}
      {self.ceo && self.companyId && canCall('remote.newCompanyId') && (
        <SettingsRow
          label="New Company ID"
          hint="Only after someone left on bad terms: the whole company gets a new ID, the old one stops working"
        >
          <Button danger busy={busy} onClick={replace}>
            New ID…
          </Button>
        </SettingsRow>
      )}
    </>
  );
}

/** From where a new device finds this company. */
function reachText(relay: RelayState | undefined): string | undefined {
  if (!relay) return undefined;
  const { status, error } = relay;
  if (status === 'connected') return 'meeting server connected';
  if (status === 'off') return 'only this network (meeting server off)';
  const reason = error ? error.charAt(0).toLowerCase() + error.slice(1) : 'meeting server not reachable';
  return `only this network for now (${status === 'connecting' ? 'meeting server connecting…' : reason})`;
}
