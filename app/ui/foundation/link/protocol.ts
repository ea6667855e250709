import type { RuntimeEvents } from '../../../../common/events.ts';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Person } from '../../../../common/records/person.ts';
import type { SessionInfo } from '../../../../common/records/session-info.ts';
import type { SystemInfo } from '../../../../common/records/system-info.ts';
import type { TaskView } from '../../../../common/records/task.ts';
import type { UiState } from '../../../../common/records/ui-state.ts';
import type { Settings } from '../../../../common/settings/settings.ts';

/** The methods that the page calls, with their answers; `unknown` where it does not read one. */
export interface Answers {
  'agents.activity': LiveActivity[];
  'agents.list': Agent[];
  'chats.get': ChatSummary;
  'chats.list': ChatSummary[];
  'chats.markRead': unknown;
  'events.subscribe': unknown;
  'events.unsubscribe': unknown;
  'messages.list': Message[];
  'messages.retry': unknown;
  'messages.send': Message;
  'people.list': Person[];
  'runs.cancel': unknown;
  'session.info': SessionInfo;
  'settings.get': Settings;
  'settings.update': Settings;
  'system.info': SystemInfo;
  'tasks.list': TaskView[];
  'theme.get': { css: string };
  'todos.list': TaskView[];
  'ui.saveDraft': unknown;
  'ui.state': UiState;
}

export type Method = keyof Answers;

/** The events as they reach a page: the hub adds to some of them. */
export interface PageEvents extends Omit<RuntimeEvents, 'agent.activity' | 'task.removed'> {
  'agent.activity': { active: LiveActivity[] };
  'task.removed': { id: string };
}
