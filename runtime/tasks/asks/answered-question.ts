import { askWording } from '../../../common/blocks/answers/ask-wording.ts';
import { isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import { uiBlockAt, uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import { asObject } from '../../../common/json.ts';
import type { Message } from '../../../common/records/message.ts';
import { blockStateNamespace } from '../../org/chats/stores/chat-dependents.ts';
import type { Services } from '../../services.ts';
import { blockKeyOf, blockTodo } from './block-todo.ts';
import { answerInLine } from './standing-answer.ts';

/** Why an agent may not write its line anew: somebody's answer would stand beside another question than they read. */
export function whyQuestionStays(services: Services, line: Message, text: string): string | undefined {
  const isReworded = uiBlocksOf(line.body).some(({ index, block }) => {
    const now = uiBlockAt(text, index);
    if (!isAskBlock(block) || (now && askWording(now) === askWording(block))) return false;
    const key = `${line.id}:${index}`;
    return (
      blockTodo(services, line.id, index)?.status === 'done' ||
      asObject(services.kv.get(blockStateNamespace, key)).answered === true ||
      answerInLine(services, line, block, blockKeyOf(block, key)) !== undefined
    );
  });
  return isReworded
    ? 'The question in this message was answered, so it stays as it was read. What I ask now goes into a new message.'
    : undefined;
}
