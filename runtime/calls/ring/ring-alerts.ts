import { dropUndefined } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import type { RingNotice } from '../../../common/notices.ts';
import type { CallRing, RingAlert } from '../../../common/records/call.ts';
import type { Services } from '../../services.ts';
import { settingsOf } from '../../sync/kinds/settings/settings-kind.ts';
import { knownMemberName } from '../../visibility/member-names.ts';
import type { CallRow } from '../log/call-rows.ts';
import { isNightNow, ringAlert } from './ring-alert.ts';

/** How a device rings now; nothing when it does not. Without an id, any phone. */
export function alertNow(
  services: Pick<Services, 'settings' | 'clock' | 'kv' | 'pcs'>,
  { alert = 'sound', urgent, person = humanId }: CallRing,
  device: { kind: 'pc' | 'phone'; id?: string },
): RingAlert | undefined {
  const set = settingsOf(services, person);
  return ringAlert({ alert, urgent: urgent === true, night: isNightNow(set, services.clock.now()) }, device, set);
}

export function alertHere(services: Services, ring: CallRing): RingAlert | undefined {
  const id = services.pcs.self()?.id ?? 'pc';
  return ring.devices && !ring.devices.includes(id) ? undefined : alertNow(services, ring, { kind: 'pc', id });
}

/** How its own pages ring. One in a browser is a device of its own, and all of them hear the same. */
export function alertInPages(services: Services, ring: CallRing): RingAlert {
  const browsers = ring.devices?.filter((id) => services.pcs.store.get(id)?.kind === 'browser') ?? [];
  const alerts = browsers.map((id) => alertNow(services, ring, { kind: 'phone', id }));
  return [alertHere(services, ring), ...alerts].includes('sound') ? 'sound' : 'display';
}

/** Of the phones that were chosen for it. */
export function phoneAlerts(services: Services, ring: CallRing): Record<string, RingAlert> | undefined {
  const alerts = ring.devices?.map((id) => [id, alertNow(services, ring, { kind: 'phone', id }) ?? 'display'] as const);
  return alerts && Object.fromEntries(alerts);
}

export function ringerName(services: Services, agentId: string): string {
  return knownMemberName(services, agentId) ?? 'An agent';
}

/** What pages and phones hear of a ring. */
export function ringNotice(services: Services, { row, record: { id } }: CallRow, ring: CallRing): RingNotice {
  const devices = ring.devices?.flatMap((id) => {
    const { kind, name = id } = services.pcs.store.get(id) ?? {};
    const alert = alertNow(services, ring, { kind: kind === 'pc' ? kind : 'phone', id });
    return alert ? { device: id, name, alert } : [];
  });
  return {
    ...ringOver(services, { row, id }, ring),
    call: dropUndefined({
      id,
      until: ring.until,
      alert: alertNow(services, ring, { kind: 'phone' }) ?? 'display',
      devices,
      with: ring.also?.map((agentId) => ringerName(services, agentId)),
    }),
  };
}

export function ringOver(
  services: Services,
  { row: { conversationId }, id }: Pick<CallRow, 'row'> & { id: string },
  { by, why }: CallRing,
): RingNotice {
  const title = `${ringerName(services, by)} calls`;
  return { kind: 'call', title, body: why, conversationId, toast: false, call: { id, until: 0 } };
}
