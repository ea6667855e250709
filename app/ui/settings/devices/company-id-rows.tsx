import { useState } from 'preact/hooks';
import { groupDigits } from '../../../../common/devices/pair-code.ts';
import type { PairingState } from '../../../../common/records/pairing.ts';
import { Button } from '../../controls/button.tsx';
import { copyText } from '../../controls/copy-text.ts';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { showToast } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';

type Which = 'companyId' | 'myId';

const labels: Record<Which, string> = { companyId: 'Company ID', myId: 'My ID' };

export function CompanyIdRows({ self }: { self: PairingState['self'] }) {
  const [open, setOpen] = useState<Which>();
  const [busy, run] = useBusyAction();
  const hints: Record<Which, string> = {
    companyId: self.findable
      ? 'A new device enters it to join the company · only this network (meeting server off)'
      : 'This device takes no join requests (settings.json devices.findable)',
    myId: 'Your other devices enter it, or scan its QR, to join as yours',
  };

  async function replace(): Promise<void> {
    const body =
      'Only for someone who left on bad terms: every device of the company takes the new ID, the old one stops working. Devices in the company stay; give the new ID to anyone who should still join.';
    const title = 'Make a new Company ID?';
    if (!(await confirmDialog({ title, body, confirmLabel: 'New Company ID', danger: true }))) return;
    const made = await run(() => rpc.call('remote.newCompanyId'), 'Could not make a new Company ID');
    if (made) showToast({ title: 'New Company ID', body: groupDigits(made.companyId) });
  }

  return (
    <>
      {(['companyId', 'myId'] as const).map((which) => {
        const code = self[which];
        return (
          code && (
            <SettingsRow
              key={which}
              label={labels[which]}
              hint={hints[which]}
              below={open === which && <QrPicture key={code} which={which} />}
            >
              <b class="company-code">{groupDigits(code)}</b>
              <Button aria-label={`Copy ${labels[which]}`} onClick={() => copyText(groupDigits(code))}>
                Copy
              </Button>
              {canCall('remote.qr') && (
                <Button aria-pressed={open === which} onClick={() => setOpen(open === which ? undefined : which)}>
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

function QrPicture({ which }: { which: Which }) {
  const { data, error } = useLoad(() => rpc.call('remote.qr'), []);
  if (error) return <small class="toned tone-error">{error}</small>;
  const picture = data?.[which]?.qrDataUrl;
  return (
    <span class="qr-box">
      {picture && <img src={picture} width={96} height={96} alt={`QR code of the ${labels[which]}`} />}
    </span>
  );
}
