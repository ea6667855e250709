import { readId, readOptionalId } from '../../../../common/fields/params.ts';
import type { RpcRegistry } from '../../../server/rpc/rpc-registry.ts';
import { stopChatWork } from '../../../turns/stop-chat-work.ts';
import { chatCallerOf } from '../../callers/chat-caller.ts';
import { is, nullable, takes } from '../../schema.ts';

const stopParams = takes(
  'Stops the agents that work in a chat, or one of them, and answers once they have stopped.',
  { conversationId: is.id, agentId: nullable(is.id) },
  ['conversationId'],
);

export function addStopMessages(registry: RpcRegistry): void {
  registry.add('messages.stop', { agent: 'open', person: 'member', params: stopParams }, async (params, context) => {
    const caller = chatCallerOf(context);
    const { chat } = caller.reads(readId(params, 'conversationId'));
    await stopChatWork(context.services, chat.id, readOptionalId(params, 'agentId'), caller.id);
    return { ok: true };
  });
}
