import { callCostUsd } from '../../../common/calls/call-cost.ts';
import { callKey } from '../../../common/calls/call-ids.ts';
import { callStateAt } from '../../../common/calls/call-state.ts';
import type { CallRecord, CallVoice, LiveCallState } from '../../../common/records/call.ts';
import { wasThere } from './attendance.ts';
import { callPeople } from './call-people.ts';
import type { CallTeam } from './hub-needs.ts';

/** How a call begins: the agent that rang or that leads the chat is in, and the others listen. */
export function openState(team: CallTeam, conversationId: string, record: CallRecord, now: number): LiveCallState {
  const agents = team.agentsOf(conversationId);
  const known = (ids: readonly (string | undefined)[]) => agents.map(({ id }) => id).filter((id) => ids.includes(id));
  const present = record.present?.filter((id) => known([id]).length > 0);
  const lead = present ? (present[0] ?? '') : (known([record.ring?.by])[0] ?? agents[0]?.id ?? '');
  const isIn = new Set(present ?? [lead, ...known(record.agents ?? [])]);
  const isOut = (id: string) =>
    record.attendance !== undefined && !wasThere(record.attendance, id, Number.POSITIVE_INFINITY);
  const state: LiveCallState = {
    callId: record.id,
    conversationId,
    scope: 'chat',
    state: 'running',
    startedAt: record.startedAt,
    lead,
    agents: agents.map(({ id, name }) => ({
      agentId: id,
      name,
      by: 'start',
      since: now,
      speaking: false,
      role: isIn.has(id) ? 'in' : isOut(id) ? 'out' : 'listening',
    })),
    people: [],
    caption: [],
    media: { leg: 'device', holder: '', transport: 'device-speech' },
    // The state with the highest number counts, also when the call has been elsewhere and came back.
    seq: now,
  };
  return { ...state, ...fromRecord(team, record, state, now) };
}

/** What the live state takes from the record whenever that changes. */
export function fromRecord(
  team: CallTeam,
  record: CallRecord,
  before: LiveCallState,
  now: number,
): Pick<LiveCallState, 'people' | 'state' | 'media' | 'agents' | 'stop' | 'voice'> {
  const people = callPeople(record, team.person(), now);
  const media = { ...before.media, holder: callKey(record) };
  const voice = before.voice && { ...before.voice, ...costOf(record) };
  return { people, state: callStateAt(record, now), media, voice, ...stoppedIn(record, before) };
}

export function costOf(record: CallRecord): Pick<CallVoice, 'costUsd'> {
  const costUsd = callCostUsd(record);
  return costUsd === undefined ? {} : { costUsd };
}

/** Whose work is on hold. */
export function stoppedIn({ stop }: CallRecord, { agents }: LiveCallState): Pick<LiveCallState, 'agents' | 'stop'> {
  const work = stop && !stop.left ? stop.work : [];
  const isHeld = (id: string) => work.some(({ agentId }) => agentId === id);
  return {
    agents: agents.map(({ held, ...agent }) => (isHeld(agent.agentId) ? { ...agent, held: true } : agent)),
    stop:
      stop && work.length > 0
        ? {
            at: stop.at,
            by: stop.by,
            agents: work.map(({ agentId }) => agentId),
            doing: Object.fromEntries(work.map(({ agentId, doing }) => [agentId, doing])),
          }
        : undefined,
  };
}
