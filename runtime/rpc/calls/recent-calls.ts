import { callNames } from '../../../common/calls/call-participants.ts';
import { callStateAt } from '../../../common/calls/call-state.ts';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import { dropUndefined } from '../../../common/columns.ts';
import type { Part } from '../../../common/list-part.ts';
import type { RecentCall } from '../../../common/methods/calls.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import { isOthersChat } from '../../calls/log/call-chat.ts';
import { callPersonId } from '../../calls/log/person-id.ts';
import type { Services } from '../../services.ts';
import { seenPart } from '../../visibility/seen-part.ts';
import { callSeatOf } from '../callers/call-seat.ts';
import type { Handler } from '../registrar.ts';

export const listRecentCalls: Handler<'calls.recent'> = ({ limit = 30, skip }, context) => {
  callSeatOf(context);
  const { services } = context;
  const { messageStore } = services.chats;
  const rowsOf = (part: Required<Part>) => messageStore.recentCallRows(part.limit, part.skip);
  const read = () => seenPart(rowsOf, (row) => recentCall(services, row), { skip, limit });
  return { calls: guarded(services.log, 'recent calls not read', read) ?? [] };
};

function recentCall(services: Services, row: Message): RecentCall | undefined {
  const record = callRecordOf(row);
  const chat = services.chats.get(row.conversationId);
  if (!record || !chat || isOthersChat(services, chat.id) || isOthersRing(services, record)) return undefined;
  const { id: callId, startedAt, endedAt, summary, agents = [], present = [] } = record;
  const nameOf = (id: string) => services.agents.get(id)?.name ?? id;
  const ring = record.ring ?? ringInVain(services, record);
  const state = callStateAt({ ring, endedAt }, services.clock.now());
  const verdicts = Object.entries(summary?.verdicts ?? {}).map(([name, verdict]) => `${name}: ${verdict}`);
  const shown: RecentCall['ring'] =
    ring && dropUndefined({ until: ring.until, answeredAt: ring.answeredAt, declined: ring.declined });
  return dropUndefined({
    callId,
    conversationId: chat.id,
    title: chat.title,
    startedAt,
    endedAt,
    state,
    itemId: row.id,
    agents: summary?.in.length ? summary.in : [...new Set([...agents, ...present])].map(nameOf),
    outcome: verdicts.length > 0 ? cutText(verdicts.join(' · '), 200) : undefined,
    ring: shown,
    devices: state === 'running' ? [callNames(record)] : undefined,
    lost: (state === 'running' && !services.calls.rings.runs(callId)) || undefined,
  });
}

/** A colleague called this PC's person, who did not come. */
function ringInVain(services: Services, { called, endedAt }: CallRecord): RecentCall['ring'] {
  const own = callPersonId(services);
  const call = endedAt === undefined ? undefined : called?.find(({ personId }) => personId === own);
  if (!call) return undefined;
  const { until, end, name } = call;
  return end === 'declined' ? { until, declined: { at: until, name } } : { until };
}

/** It rang for somebody else, at the PC where the agent works, and is no missed call of this PC's person. */
function isOthersRing({ pcs, calls }: Services, record: CallRecord): boolean {
  if (!record.ring || record.ring.answeredAt || calls.log.isOwnRing(record)) return false;
  // One of the person's own that is gone by now has rung for them all the same.
  const pc = pcs.store.get(record.pc ?? '');
  return pcs.hasEmployer() || (pc !== undefined && pcs.memberAt(pc) !== undefined);
}
