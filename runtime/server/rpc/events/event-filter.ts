import { callsFor } from '../../../../common/calls/calls-for.ts';
import type { RuntimeEvents } from '../../../../common/events.ts';
import { asObject } from '../../../../common/json.ts';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import type { AgentBrowserState } from '../../../../common/records/live-view.ts';
import type { Message } from '../../../../common/records/message.ts';
import { type CallerScope, type ExternalScope, isAgentOrScript } from '../../../../common/rpc.ts';
import { connectorPrefix } from '../../../org/external/connector-prefix.ts';
import { chatSummaryForAgent } from '../../../visibility/chats-for-others.ts';
import { messageForOutsider } from '../../../visibility/lines-for-others.ts';
import { mayCrossPlainHttp, textIn, topicVisibleTo } from './topics.ts';

/** For every caller but colleagues, who have a filter of their own. */
export function eventVisibleTo(scope: CallerScope, topic: string, event: string, data: unknown): boolean {
  if (!topicVisibleTo(scope, topic)) return false;
  if (scope.kind === 'external') return visibleToOutsider(scope, event, data);
  if (isAgentOrScript(scope) && (event === 'pointers.changed' || (event === 'browser.frame' && asObject(data).held))) {
    return false;
  }
  return mayCrossPlainHttp(event) || scope.kind !== 'device' || scope.secure === true;
}

export function eventDataFor(scope: CallerScope, event: string, data: unknown): unknown {
  if (event === 'browser.view' && isAgentOrScript(scope)) return browserForAgents(data as AgentBrowserState);
  if (event === 'conversation.upserted' && isAgentOrScript(scope)) return chatSummaryForAgent(data as ChatSummary);
  if (event === 'calls.live') return { calls: callsFor(scope, (data as RuntimeEvents['calls.live']).calls) };
  return scope.kind === 'external' && carriesLine(event, data) ? messageForOutsider(data) : data;
}

/** While a person holds it, that they do is all that others than people learn. */
function browserForAgents(state: AgentBrowserState): AgentBrowserState {
  if (!state.takeover) return state;
  const { agentId, open, takeover, at } = state;
  return { agentId, open, tabs: [], live: false, error: 'A person uses this browser now.', takeover, at };
}

export function carriesLine(event: string, data: unknown): data is Message {
  return (event === 'message.created' || event === 'message.updated') && textIn(data, 'conversationId') !== '';
}

function visibleToOutsider({ memberId }: ExternalScope, event: string, data: unknown): boolean {
  if (carriesLine(event, data)) return data.state !== 'streaming';
  if (event !== 'external.mention') return event === 'message.removed';
  const mentioned = textIn(data, 'memberId');
  return mentioned === memberId || mentioned.startsWith(connectorPrefix(memberId));
}
