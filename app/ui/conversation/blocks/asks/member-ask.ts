import { answerText } from '../../../../../common/blocks/answers/answer-text.ts';
import { asksForTodo } from '../../../../../common/blocks/ask-rules.ts';
import type { AskBlock } from '../../../../../common/blocks/block.ts';
import { humanId, newId } from '../../../../../common/ids.ts';
import type { JsonObject } from '../../../../../common/json.ts';
import { askTitle } from '../../../../../common/tasks/asks/ask-title.ts';
import { isClosedStatus } from '../../../../../common/tasks/task-state.ts';
import { comesAgain } from '../../../../../common/tasks/todo-repeat.ts';
import { cutText } from '../../../../../common/text/cut-text.ts';
import { emptyDraft } from '../../../data/drafts/draft.ts';
import { findLine, linesOf } from '../../../data/lines/lines-store.ts';
import { allTasksRead, humanTodos } from '../../../data/tasks/task-store.ts';
import { queueMessage } from '../../outbox/message-outbox.ts';
import { todoOf } from './answers.ts';
import type { AnswerTarget } from './receipts.ts';

type BlockTarget = AnswerTarget & { kind: 'block' };

export interface MemberAsk {
  target: AnswerTarget;
  /** The answer that stands. */
  said?: string;
  /** Answers in a line. */
  reply?(messageId: string, answer: JsonObject): Promise<unknown>;
}

/**
 * A question in a line, for a member: they may call nothing on blocks. They answer the to-do that it became, or else say in the
 * chat what its buttons offer, and read there what was answered.
 */
export function memberAsk(conversationId: string, target: BlockTarget, block: AskBlock, isOthers: boolean): MemberAsk {
  const said = comesAgain(block) ? undefined : saidTo(conversationId, target, block);
  if (said !== undefined || isOthers) return { target, said };
  if (asksForTodo(block)) {
    const todo = todoOf(target, humanTodos.value);
    if (todo && !isClosedStatus(todo.status)) return { target: { kind: 'task', taskId: todo.id } };
    // What they typed to it names the to-do alone, which is read no more once it is closed.
    const seq = findLine(conversationId, target.messageId)?.seq ?? 0;
    const hasSpoken = linesOf(conversationId).some((line) => line.authorId === humanId && line.seq > seq);
    return { target, said: todo || (hasSpoken && allTasksRead.value) ? 'Closed' : undefined };
  }
  const hasButtons = (block.type === 'choice' && !block.multi) || block.type === 'confirm';
  if (!hasButtons) return { target };
  const reply = (replyTo: string, answer: JsonObject) => {
    const body = answerText(block, answer);
    const entry = { conversationId, replyTo, body, text: body, mentions: [], at: Date.now(), as: 'normal' as const };
    return queueMessage({ ...emptyDraft, ...entry, id: newId('msg') });
  };
  return { target, reply };
}

/** An answer says for which question it is: by the block's key, or by the title of its to-do. */
function saidTo(conversationId: string, { messageId, blockIndex }: BlockTarget, block: AskBlock): string | undefined {
  const blockKey = block.id || `${messageId}:${blockIndex}`;
  const title = cutText(askTitle(block), 160);
  const asked = findLine(conversationId, messageId)?.seq ?? 0;
  return linesOf(conversationId).find(({ seq, replyTo = messageId, meta: { answer } }) => {
    const isThis = answer?.blockKey === blockKey || (answer?.taskId && answer.question === title);
    return isThis && replyTo === messageId && seq > asked;
  })?.meta.answer?.summary;
}
