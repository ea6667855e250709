import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { asObject, asText } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { knows } from '../../devices/known-since.ts';
import { onlyPartner } from '../../org/chats/direct/only-partner.ts';
import type { Services } from '../../services.ts';
import { onceTaken } from '../../sync/members/await-taken.ts';
import { CompanyRecords } from '../../sync/members/company-records.ts';
import { isForCompany } from '../../sync/members/to-company.ts';
import { refuseFlood } from '../../visibility/bring-limit.ts';
import { companyPcOf } from '../../visibility/company-chats.ts';
import { notRungText, requireRingable, ringIntoCall } from './ring-into-call.ts';

const answerMs = 10 * secondMs;
const onceUpdated = 'It works once Tamsel there is updated.';

/**
 * On a member's PC: has the company's open the call with the one other person of the chat, whom no ring from here reaches.
 * Gives the call once this PC has heard of it; nothing for a chat that is not theirs with somebody of the company.
 */
export async function callAtCompany(services: Services, conversationId: string): Promise<string | undefined> {
  const { bus, calls, devices, pcs } = services;
  const ofCompany = pcs.ofCompany();
  if (ofCompany.length === 0 || !onlyPartner(services, conversationId, humanId)) return undefined;
  if (!isForCompany(services, new CompanyRecords(services), conversationId)) return undefined;
  // A chat may be called as soon as it is open.
  const newAt = companyPcOf(services, conversationId) ? undefined : await onceTaken(services, conversationId);
  // Else all members' PCs choose the same one: two people who call each other at a time meet there.
  const pc = newAt ?? ofCompany.find(({ id }) => devices.isOnline(id))?.id;
  if (!pc) throw new OstrelError('unavailable', "The company's PC cannot be reached right now, so nobody was called.");
  if (!knows(pcs.store.get(pc), 'colleagueCalls'))
    throw new OstrelError('unavailable', `Nobody was called: the company's PC runs an older Tamsel. ${onceUpdated}`);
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
  const partner = member && onlyPartner(services, chatId, member);
  if (!partner) throwBadRequest('From there a call rings the one other person of a chat. Others meet in a room.');
  const running = () => {
    const current = calls.rings.current(chatId);
    return current?.state === 'running' ? current.callId : undefined;
  };
  if (!running()) {
    requireHearing(services, partner);
    await requireRingable(services, [partner]);
  }
  // The other one may have called meanwhile.
  const known = running();
  if (known) return { callId: known };
  refuseFlood(services, member, 'changes');
  const by = people.nameOf(member) ?? 'A colleague';
  const callId = calls.log.openFor(chatId, by);
  const rung = await ringIntoCall(services, calls.live.hub.need(callId), { personId: partner, by });
  if ('why' in rung) {
    calls.log.end(callId);
    throw new OstrelError('unavailable', notRungText(services, partner, rung.why));
  }
  return { callId };
}

/** An older PC of theirs would ring, and neither of the two would hear the other. */
function requireHearing(services: Services, partner: string): void {
  const { devices, pcs } = services;
  if (partner === humanId) return;
  const theirs = pcs.linked().filter((pc) => pcs.memberAt(pc) === partner && devices.isOnline(pc.id));
  if (theirs.length === 0 || theirs.some((pc) => knows(pc, 'colleagueCalls'))) return;
  const text = notRungText(services, partner, 'their PC runs an older Tamsel');
  throw new OstrelError('unavailable', `${text} ${onceUpdated}`);
}
