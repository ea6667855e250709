import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { asObject, asText } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { onlyPartner } from '../../org/chats/direct/only-partner.ts';
import type { Services } from '../../services.ts';
import { refuseFlood } from '../../visibility/bring-limit.ts';
import { companyPcOf } from '../../visibility/company-chats.ts';
import { ringOwnerInto } from './ring-into-call.ts';

const answerMs = 10 * secondMs;

/**
 * On a member's PC: has the company's open the call with its owner, whom no ring from here reaches. Gives the call once this
 * PC has heard of it; nothing for a chat that is not theirs with somebody of the company.
 */
export async function callAtCompany(services: Services, conversationId: string): Promise<string | undefined> {
  const { bus, calls, devices, pcs } = services;
  const origin = companyPcOf(services, conversationId);
  if (!origin || !onlyPartner(services, conversationId, humanId)) return undefined;
  const pc = [origin, ...pcs.ofCompany().map(({ id }) => id)].find((id) => devices.isOnline(id));
  if (!pc) throw new OstrelError('unavailable', "The company's PC cannot be reached right now, so nobody was called.");
  const params = { op: 'begin', conversationId };
  const callId = asText(asObject(await devices.call(pc, 'calls.peer', params, { timeoutMs: answerMs })).callId);
  let unfollow = () => {};
  const isKnown = () => calls.log.rows.find(conversationId, callId) !== undefined;
  const known = new Promise<void>((resolve) => {
    const look = () => isKnown() && resolve();
    unfollow = bus.on('message.created', look);
    look();
  });
  await waitAtMost(answerMs, known).finally(unfollow);
  return callId;
}

/** What a member's PC asks for. The call is held here, and nobody is in it before they join. */
export async function callForMember(services: Services, chatId: string, caller: string): Promise<{ callId: string }> {
  const { calls, people, pcs } = services;
  const pc = pcs.store.get(caller);
  const member = pc && pcs.memberAt(pc);
  if (!member || onlyPartner(services, chatId, member) !== humanId)
    throwBadRequest('From there only the owner of the company can be called. Others meet in a room.');
  const current = calls.rings.current(chatId);
  if (current?.state === 'running') return { callId: current.callId };
  refuseFlood(services, member, 'changes');
  const name = people.nameOf(member) ?? 'A colleague';
  const callId = calls.log.openFor(chatId, name);
  await ringOwnerInto(services, calls.live.hub.need(callId), name);
  return { callId };
}
