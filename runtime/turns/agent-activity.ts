import type { LiveActivity } from '../../common/records/activity.ts';
import { refuseNotBuilt } from '../not-built.ts';
import type { EventBus } from '../storage/event-bus.ts';
import type { Dispatcher } from './dispatcher.ts';

/** The running turns of this PC and the linked ones, by the chats they work in. */
export interface AgentActivity {
  of(chatId: string): LiveActivity[];
  /** Forgets a stale entry and announces the change. */
  drop(runId: string): void;
}

export function agentActivityOf(_bus: EventBus): AgentActivity {
  return refuseNotBuilt('agentActivityOf');
}

/** The dispatcher's entries, each with the chats its run works in. */
export function activityWithChats(_bus: EventBus, _entries: ReturnType<Dispatcher['activity']>): LiveActivity[] {
  return refuseNotBuilt('activityWithChats');
}
