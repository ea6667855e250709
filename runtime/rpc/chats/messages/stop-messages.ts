import { stopChatWork } from '../../../turns/stop-chat-work.ts';
import { chatCallerOf } from '../../callers/chat-caller.ts';
import type { Handler } from '../../registrar.ts';

export const stopMessages: Handler<'messages.stop'> = async (params, context) => {
  const caller = chatCallerOf(context);
  const { chat } = caller.reads(params.conversationId);
  await stopChatWork(context.services, chat.id, params.agentId, caller.id);
  return { ok: true };
};
