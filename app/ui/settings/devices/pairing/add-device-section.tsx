import { useState } from 'preact/hooks';
import { groupDigits } from '../../../../../common/devices/pair-code.ts';
import type { RelayState } from '../../../../../common/devices/relay-state.ts';
import { strayHelp, strayTitle } from '../../../../../common/devices/stray-request.ts';
import type { PairingState } from '../../../../../common/records/pairing.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { Button } from '../../../controls/button.tsx';
import { classes } from '../../../controls/classes.ts';
import { copyText } from '../../../controls/copy-text.ts';
import { Loading } from '../../../controls/empty-state.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useList } from '../../../controls/hooks/use-list.ts';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { pairingState, useRelay } from '../../../data/devices.ts';
import { settingsValue } from '../../../data/settings.ts';
import { workState } from '../../../data/work-state.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { DeclineAllRow } from './decline-all-row.tsx';
import { JoinRequestRow } from './join-request-row.tsx';
import { JoinRow } from './join-row.tsx';
import { makeNewCompanyId } from './new-company-id.ts';
import { QrCode } from './qr-code.tsx';
import { type ShownRequest, sortRequests, viaOf } from './shown-request.ts';

const fewRequests = 5;

export function AddDeviceSection() {
  const {
    data: [pairing],
    loading,
  } = useList(pairingState);
  const relay = useRelay();
  const [busy, run] = useBusyAction();
  const mayKnow = canCall('remote.state');
  // Nobody joins a company at a PC that is out of it.
  const isOut = workState.value?.removed || workState.value?.left;
  const { expected, others } = sortRequests(pairing?.incoming ?? []);
  const row = (request: ShownRequest) => <JoinRequestRow key={`${viaOf(request)} ${request.id}`} request={request} />;
  if (!mayKnow && !canCall('remote.connect')) return null;
  return (
    <SettingsGroup id="settings-add-device" title="Add a device">
      {expected.map(row)}
      {others.length > 1 && <DeclineAllRow requests={others} besides={expected.length > 0} />}
      {others.length > 0 && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset is for the fields of a form.
        <div
          class={classes('other-devices', others.length <= fewRequests && 'few')}
          role="group"
          aria-label="Devices that ask to join"
        >
          {others.map(row)}
        </div>
      )}
      {pairing?.strays?.map((request, at) => (
        <SettingsRow key={`${request.at.deviceId} ${at}`} label={strayTitle(request)} hint={pcText(strayHelp)} />
      ))}
      {(pairing?.isFull || pairing?.place) && canCall('remote.makeRoom') && (
        <SettingsRow
          label={pairing.place ? 'A place is kept for your new device' : 'Too many devices have asked to join'}
          hint={
            pairing.place
              ? 'On it, enter the longer code below or scan the QR code: its request then comes first'
              : 'New ones are turned away for a few minutes, unless you are adding one now'
          }
        >
          {pairing.isFull && (
            <Button busy={busy} onClick={() => run(() => rpc.call('remote.makeRoom'), 'Could not make room')}>
              Add a device
            </Button>
          )}
        </SettingsRow>
      )}
      {loading && mayKnow && <Loading />}
      {pairing && !isOut && <CompanyIdRows {...pairing} relay={relay} />}
      {canCall('remote.connect') && <JoinRow outgoing={pairing?.outgoing} />}
    </SettingsGroup>
  );
}

type Which = 'companyId' | 'myId';

const labels: Record<Which, string> = { companyId: 'Company ID', myId: 'My ID' };

interface CompanyIdRowsProps extends Pick<PairingState, 'self' | 'place'> {
  relay: RelayState | undefined;
}

function CompanyIdRows({ self, place = '', relay }: CompanyIdRowsProps) {
  const [open, setOpen] = useState<Which>();
  // A new ID has a new picture.
  const qr = useLoad(async () => (open ? rpc.call('remote.qr') : undefined), [open, self.companyId, self.myId, place]);
  const [busy, run] = useBusyAction();
  const hints: Record<Which, string> = {
    companyId: !self.findable
      ? `This device takes no join requests (${settingsValue.value?.devices.peer === 'off' ? 'its direct links are off' : 'settings.json devices.findable'})`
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
