import { isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import { uiLimits } from '../../../common/blocks/limits.ts';
import { uiBlockAt } from '../../../common/blocks/message/message-blocks.ts';
import { rejectOversizedParam } from '../../../common/fields/params.ts';
import { handBackFile } from '../../org/chats/files/hand-back-file.ts';
import { blockStateNamespace } from '../../org/chats/stores/chat-dependents.ts';
import { withAnswerSecrets } from '../../security/answer-secrets.ts';
import type { Services } from '../../services.ts';
import { photosOfAnswer } from '../../tasks/asks/answer-ask.ts';
import { blockKeyOf, blockTodo } from '../../tasks/asks/block-todo.ts';
import { answerInLine } from '../../tasks/asks/standing-answer.ts';
import { personOfCall } from '../callers/person-of-call.ts';
import type { Handler } from '../registrar.ts';

export const readOrStoreBlockState: Handler<'blocks.state'> = (
  { messageId, blockIndex, state, age = 0 },
  { services },
) => {
  const key = `${messageId}:${blockIndex}`;
  if (state === undefined) {
    return { state: services.kv.get(blockStateNamespace, key) ?? doneStateOf(services, messageId, blockIndex) };
  }
  rejectOversizedParam('state', state, uiLimits.appMessageBytes);
  const at = services.clock.now() - age;
  const newer = services.kv.list(blockStateNamespace, key).find((one) => one.key === key && one.updatedAt > at);
  if (!newer) services.kv.set(blockStateNamespace, key, state, at);
  services.bus.emit('block.state', { messageId, blockIndex });
  return { state: newer ? newer.value : state };
};

/** An ask that was answered elsewhere, or whose to-do was finished there, shows as answered in its chat too. */
function doneStateOf(services: Services, messageId: string, index: number): { answered: true; summary: string } | null {
  const line = services.chats.message(messageId);
  const block = line && uiBlockAt(line.body, index);
  if (!block || !isAskBlock(block)) return null;
  const todo = blockTodo(services, messageId, index);
  if (!todo) {
    const answer = answerInLine(services, line, block, blockKeyOf(block, `${messageId}:${index}`));
    return answer ? { answered: true, ...answer } : null;
  }
  if (todo.status === 'dropped') return { answered: true, summary: 'Dropped' };
  return todo.status === 'done' ? { answered: true, summary: todo.result?.summary || 'Done' } : null;
}

export const answerBlock: Handler<'blocks.answer'> = async (params, context) => {
  const { services, secure, scope } = context;
  const { messageId, blockIndex, answer: given, clientId, doneCount, wording } = params;
  const block = { messageId, blockIndex };
  services.chats.requireMessage(messageId);
  const photos = await photosOfAnswer(services, { ...block, answer: given });
  const todo = await withAnswerSecrets(services, block, given, { secure, scope }, (answer) =>
    services.tasks.answer({ ...block, answer, by: personOfCall(context), clientId, doneCount, wording, photos }),
  );
  return todo ? { ok: true, taskId: todo.id } : { ok: true };
};

export const handBackAppFile: Handler<'blocks.file'> = (params, { services }) => handBackFile(services, { ...params });
