import { Loading } from '../../../controls/empty-state.tsx';
import { useList } from '../../../controls/hooks/use-list.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { pairingState, useRelay } from '../../../data/devices.ts';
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
  const mayKnow = canCall('remote.state');
  if (!mayKnow && !canCall('remote.connect')) return null;
  return (
    <SettingsGroup id="settings-add-device" title="Add a device">
      {pairing?.incoming.map((request) => (
        <JoinRequestRow key={`${viaOf(request)} ${request.id}`} request={request} />
      ))}
      {loading && mayKnow && <Loading />}
      {pairing && <CompanyIdRows self={pairing.self} relay={relay} />}
      {canCall('remote.connect') && <JoinRow outgoing={pairing?.outgoing} />}
    </SettingsGroup>
  );
}
