import { isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import { uiBlockAt } from '../../../common/blocks/message/message-blocks.ts';
import { rejectOversizedParam } from '../../../common/fields/params.ts';
import { blockStateNamespace } from '../../org/chats/stores/chat-dependents.ts';
import type { Services } from '../../services.ts';
import { blockTodo } from '../../tasks/asks/block-todo.ts';
import type { Handler } from '../registrar.ts';

const maxStateChars = 65_536;

export const readOrStoreBlockState: Handler<'blocks.state'> = ({ messageId, blockIndex, state }, { services }) => {
  const key = `${messageId}:${blockIndex}`;
  if (state === undefined) {
    return { state: services.kv.get(blockStateNamespace, key) ?? doneStateOf(services, messageId, blockIndex) };
  }
  rejectOversizedParam('state', state, maxStateChars);
  services.kv.set(blockStateNamespace, key, state, services.clock.now());
  return { state };
};

/** An ask whose to-do was finished elsewhere shows as answered in its chat too. */
function doneStateOf(services: Services, messageId: string, index: number): { answered: true; summary: string } | null {
  const block = uiBlockAt(services.chats.message(messageId)?.body ?? '', index);
  const todo = block && isAskBlock(block) ? blockTodo(services, messageId, index) : undefined;
  if (todo?.status === 'dropped') return { answered: true, summary: 'Dropped' };
  return todo?.status === 'done' ? { answered: true, summary: todo.result?.summary || 'Done' } : null;
}
