import { askWording } from '../../../common/blocks/answers/ask-wording.ts';
import { isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import { appTodoBlocks, uiBlockAt, uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import { asObject } from '../../../common/json.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { isOpenTask } from '../../../common/tasks/task-state.ts';
import { quoted } from '../../../common/text/wording.ts';
import { blockStateNamespace } from '../../org/chats/stores/chat-dependents.ts';
import type { Services } from '../../services.ts';
import { blockKeyOf, blockTodo } from './block-todo.ts';
import { answerInLine } from './standing-answer.ts';

/**
 * Why an agent may not write its line anew: somebody's answer would stand beside another question than they read, or an open
 * question on somebody's list would lead to another one.
 */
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
  if (isReworded)
    return 'The question in this message was answered, so it stays as it was read. What I ask now goes into a new message.';
  const open = openQuestions(services, line).find(({ index, kind }) => kind !== kindAt(text, index));
  return open
    ? `${quoted(open.todo.title, 80)} in this message still waits for its answer, so it keeps its place there: I may word it anew, or drop its to-do ${open.todo.id} first.`
    : undefined;
}

interface OpenQuestion {
  index: number;
  kind: string;
  todo: Task;
}

function openQuestions(services: Services, line: Message): OpenQuestion[] {
  const places = [...uiBlocksOf(line.body), ...appTodoBlocks(line.body)];
  return places.flatMap(({ index }) => {
    const todo = blockTodo(services, line.id, index);
    const kind = kindAt(line.body, index);
    return todo && kind && isOpenTask(todo) && todo.messageId === line.id ? { index, kind, todo } : [];
  });
}

/** Another kind of question, or one with another id, is another question. */
function kindAt(text: string, index: number): string | undefined {
  if (appTodoBlocks(text).some((app) => app.index === index)) return 'app';
  const block = uiBlockAt(text, index);
  return block && isAskBlock(block) ? `${block.type} ${block.id ?? ''}` : undefined;
}
