import type { JsonObject } from '../../../../../common/json.ts';
import type { Conversation } from '../../../../../common/records/conversation.ts';
import type { ToolContext } from '../../../../tools/tool-context.ts';

/**
 * What takes a step whose checks have passed, and gives the fields that it adds to the answer; or a note that there is nothing
 * to do. A step refuses by throwing before that, so that nobody is asked about it.
 */
export type StepPlan = (() => JsonObject) | string;

/** A refusal that is passed on as it is. Before any other, the answer says that nothing was changed. */
export class StepRefusal extends Error {}

export function refuseStep(text: string): never {
  throw new StepRefusal(text);
}

export function leadsOrStarted({ services, agent }: ToolContext, chat: Conversation): boolean {
  return chat.createdBy === agent.id || services.chats.lead(chat.id) === agent.id;
}
