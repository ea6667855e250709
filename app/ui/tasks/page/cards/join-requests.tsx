import { Card } from '../../../controls/layout/card.tsx';
import { joinRequests } from '../../../data/devices.ts';
import { DeclineAllRow } from '../../../settings/devices/pairing/decline-all-row.tsx';
import { JoinRequestRow } from '../../../settings/devices/pairing/join-request-row.tsx';
import { type ShownRequest, sortRequests, viaOf } from '../../../settings/devices/pairing/shown-request.ts';

/** The devices that want to join wait here too, not only in their settings. */
export function JoinRequests() {
  const { expected, others } = sortRequests(joinRequests.value);
  const card = (request: ShownRequest) => (
    <Card key={`${viaOf(request)} ${request.id}`} class="ask-card">
      <JoinRequestRow request={request} />
    </Card>
  );
  return (
    <>
      {expected.map(card)}
      {others.length > 1 && (
        <Card class="ask-card">
          <DeclineAllRow requests={others} besides={expected.length > 0} />
        </Card>
      )}
      {others.map(card)}
    </>
  );
}
