import { strayHelp, strayTitle } from '../../../../../common/devices/stray-request.ts';
import { Button } from '../../../controls/button.tsx';
import { classes } from '../../../controls/classes.ts';
import { Loading } from '../../../controls/empty-state.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useList } from '../../../controls/hooks/use-list.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { pairingState, useRelay } from '../../../data/devices.ts';
import { workState } from '../../../data/work-state.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { CompanyIdRows } from './company-id-rows.tsx';
import { DeclineAllRow } from './decline-all-row.tsx';
import { JoinRequestRow } from './join-request-row.tsx';
import { JoinRow } from './join-row.tsx';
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
