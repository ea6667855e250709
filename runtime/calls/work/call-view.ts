import { clockTimeWithSeconds } from '../../../common/time/format-time.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { nameHere } from '../../visibility/member-names.ts';
import type { CallReader } from '../words/call-line-text.ts';
import { callTitle } from '../words/voice-facts.ts';
import type { CallAtWork } from './call-at-work.ts';
import { isOutsideOnLine } from './call-speakers.ts';

/** Whose eyes a text about the call is for. */
export interface CallView extends CallReader {
  chatId: string;
  /** The chat's, or its task's. */
  title: string;
  time(at: number): string;
}

/** Without an agent, nobody in the call is "I". */
export function callView(services: Services, call: CallAtWork, agentId?: string): CallView {
  const { state } = call;
  const zone = personZone(services);
  return {
    person: nameHere(services),
    selfName: state.agents.find((agent) => agent.agentId === agentId)?.name ?? '',
    outside: isOutsideOnLine(call),
    chatId: state.conversationId,
    title: callTitle(services, state.conversationId).title,
    time: (at) => clockTimeWithSeconds(at, zone),
  };
}
