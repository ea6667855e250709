import { dropUndefined } from '../../../common/columns.ts';
import { newId } from '../../../common/ids.ts';
import type { CallRecord, CallRing, RingAlert } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { colleaguesIn, type WhoseWords } from '../../visibility/whose-words.ts';
import type { CallRows } from '../log/call-rows.ts';
import { alertNow, ringerName } from './ring-alerts.ts';
import type { RungDevice } from './ring-plan.ts';
import { chosenAlert, pushRing, ringMs } from './ring-push.ts';

export interface RingRequest {
  conversationId: string;
  agentId: string;
  /** For whom it rings. */
  whose: WhoseWords;
  why: string;
  say?: string;
  /** Others that come along. */
  agents?: readonly string[];
  devices?: readonly RungDevice[];
  alert?: RingAlert;
  urgent?: boolean;
  /** The agent left the devices to the app. */
  everyPhone?: boolean;
}

export interface StartedRing {
  callId: string;
  rowId: string;
  until: number;
  /** How many devices hear it. */
  online: { pcs: number; phones: number };
}

/** Begins the ring in its chat. `begins` runs before anybody hears of it. */
export function postRing(
  services: Services,
  rows: CallRows,
  { conversationId, agentId, whose, why, say = '', agents = [], devices, alert, urgent }: RingRequest,
  begins: (callId: string) => void,
): { record: CallRecord & { ring: CallRing }; row: Message } {
  const now = services.clock.now();
  const shown = (text: string, max: number) => brief(services.secrets.redact(text), max);
  const ring: CallRing = dropUndefined({
    ...{
      by: agentId,
      behind: colleaguesIn(whose),
      why: shown(why, 200),
      say: shown(say, 600) || undefined,
      until: now + ringMs,
    },
    ...{ alert, devices: devices?.map(({ device }) => device), urgent: urgent || undefined },
  });
  const name = ringerName(services, agentId);
  const record = dropUndefined({
    ...{ id: newId('call', now), participant: `agent:${agentId}`, name, pc: services.pcs.self()?.id },
    ...{ startedAt: now, lines: [], ring, agents: [...new Set([agentId, ...agents])] },
  });
  begins(record.id);
  const row = rows.post(conversationId, `${name} calls: ${ring.why}`, record);
  rows.markOpen(row.id, true);
  return { record, row };
}

export async function ringPhones(
  services: Services,
  { record: { id: callId, name, ring }, row }: ReturnType<typeof postRing>,
  { conversationId, devices, everyPhone = false }: RingRequest,
): Promise<StartedRing> {
  const { pcs, devices: mesh, log } = services;
  const usual = (id?: string) => alertNow(services, ring, { kind: 'phone', id });
  const alertOf = devices ? chosenAlert(devices, everyPhone, usual) : usual;
  const pushed = await guardedAsync(log, 'ring push failed', () =>
    pushRing(services, { callId, conversationId, title: `${name} calls`, ring }, alertOf),
  );
  const others = pcs.own().filter(({ id }) => mesh.isOnline(id)).length;
  return { callId, rowId: row.id, until: ring.until, online: { pcs: 1 + others, phones: pushed ?? 0 } };
}
