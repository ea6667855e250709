import { attempt } from '../../common/attempt.ts';
import { humanId } from '../../common/ids.ts';
import { openDirectChat } from '../org/chats/direct/open-direct-chat.ts';
import type { ToolContext } from '../tools/tool-context.ts';
import type { StepOptions } from './phone-records.ts';

/** Tells the phone who is at work there, and where the person answers them. */
export function stepOptions({ services, agent, runId, signal }: ToolContext, bubble = false): StepOptions {
  const chat = attempt(() => openDirectChat(services, humanId, agent.id));
  return { signal, job: runId, by: agent.name, ...(chat && { chat }), ...(bubble && { bubble }) };
}
