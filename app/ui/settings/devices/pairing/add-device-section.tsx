import { Button } from '../../../controls/button.tsx';
import { Loading } from '../../../controls/empty-state.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useList } from '../../../controls/hooks/use-list.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { pairingState, useRelay } from '../../../data/devices.ts';
import { workState } from '../../../data/work-state.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { CompanyIdRows } from './company-id-rows.tsx';
import { JoinRequestRow } from './join-request-row.tsx';
import { JoinRow } from './join-row.tsx';
import { viaOf } from './shown-request.ts';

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
  if (!mayKnow && !canCall('remote.connect')) return null;
  return (
    <SettingsGroup id="settings-add-device" title="Add a device">
      {pairing?.incoming.map((request) => (
        <JoinRequestRow key={`${viaOf(request)} ${request.id}`} request={request} />
      ))}
      {pairing?.isFull && canCall('remote.makeRoom') && (
        <SettingsRow
          label="Too many devices have asked to join"
          hint="New ones are turned away for a few minutes, unless you are adding one now"
        >
          <Button busy={busy} onClick={() => run(() => rpc.call('remote.makeRoom'), 'Could not make room')}>
            Add a device
          </Button>
        </SettingsRow>
      )}
      {loading && mayKnow && <Loading />}
      {pairing && !isOut && <CompanyIdRows self={pairing.self} relay={relay} />}
      {canCall('remote.connect') && <JoinRow outgoing={pairing?.outgoing} />}
    </SettingsGroup>
  );
}
