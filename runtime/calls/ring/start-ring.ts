import { dropUndefined } from '../../../common/columns.ts';
import { humanId, newId } from '../../../common/ids.ts';
import type { CallRecord, CallRing, RingAlert, RingReason } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { brief } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { colleaguesIn } from '../../visibility/whose-words.ts';
import type { CallRows } from '../log/call-rows.ts';
import { alertNow, ringerName } from './ring-alerts.ts';
import { personsTargets, pushRing, ringBody, ringMs, ringTag } from './ring-push.ts';
import type { RingWanted } from './ring-request.ts';

export interface RingRequest extends Omit<RingWanted, 'devices' | 'alert'> {
  /** Their ids; all ring without. */
  devices?: readonly string[];
  alert?: RingAlert;
  /** The agent left the devices to the app: browsers that are no known device ring as well. */
  everyPhone?: boolean;
}

export type Ringer = Pick<RingWanted, 'agentId' | 'whose' | 'why' | 'say'>;

export function ringReason(
  { secrets }: Pick<Services, 'secrets'>,
  { agentId, whose, why, say = '' }: Ringer,
): RingReason {
  const shown = (text: string, max: number) => brief(secrets.redact(text), max);
  return dropUndefined({
    by: agentId,
    behind: colleaguesIn(whose),
    why: shown(why, 200),
    say: shown(say, 600) || undefined,
  });
}

/** Begins the ring in its chat. */
export function postRing(
  services: Services,
  rows: CallRows,
  {
    conversationId,
    agentId,
    person = services.pcs.person(),
    whose,
    why,
    say,
    agents = [],
    devices,
    alert,
    urgent,
    everyPhone,
  }: RingRequest,
): { record: CallRecord & { ring: CallRing }; row: Message } {
  const now = services.clock.now();
  const ring: CallRing = dropUndefined({
    ...ringReason(services, { agentId, whose, why, say }),
    person: person === humanId ? undefined : person,
    until: now + ringMs,
    alert,
    devices: devices && [...devices],
    whereUsed: everyPhone || undefined,
    urgent: urgent || undefined,
  });
  const name = ringerName(services, agentId);
  const record: CallRecord & { ring: CallRing } = dropUndefined({
    id: newId('call', now),
    participant: `agent:${agentId}`,
    name,
    pc: services.pcs.self()?.id,
    startedAt: now,
    lines: [],
    ring,
    agents: [...new Set([agentId, ...agents])],
  });
  const row = rows.post(conversationId, `${name} calls: ${ring.why}`, record);
  rows.markOpen(row.id, true);
  return { record, row };
}

export async function ringPhones(
  services: Services,
  { record: { id: callId, name, ring }, row: { conversationId } }: ReturnType<typeof postRing>,
  everyPhone = false,
): Promise<void> {
  const { devices } = ring;
  const rings = (id?: string) => !devices || (id === undefined ? everyPhone : devices.includes(id));
  const rung = (await personsTargets(services, ring.person ?? humanId)).flatMap((target) => {
    const id = target.deviceId;
    const alert = rings(id) ? alertNow(services, ring, { kind: 'phone', id }) : undefined;
    return alert ? { target, alert } : [];
  });
  const shown = { title: `${name} calls`, body: ringBody(ring), tag: ringTag(callId) };
  await pushRing(services, rung, { callId, conversationId, ...shown });
}
