import { isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import { uiLimits } from '../../../common/blocks/limits.ts';
import { appBlocks, uiBlockAt } from '../../../common/blocks/message/message-blocks.ts';
import { rejectOversizedParam } from '../../../common/fields/params.ts';
import { blockMethods } from '../../../common/methods/blocks.ts';
import { handBackFile } from '../../org/chats/files/hand-back-file.ts';
import { blockStateNamespace } from '../../org/chats/stores/chat-dependents.ts';
import { MessageStore } from '../../org/chats/stores/message-store.ts';
import { withAnswerSecrets } from '../../security/answer-secrets.ts';
import type { Services } from '../../services.ts';
import { photosOfAnswer } from '../../tasks/asks/answer-ask.ts';
import { blockKeyOf, blockTodo } from '../../tasks/asks/block-todo.ts';
import { answerInLine } from '../../tasks/asks/standing-answer.ts';
import { personOfCall } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';
import { sendAppEvent } from './app-event.ts';
import { getAppHtml, getSandboxDoc, getSandboxUrl } from './app-frames.ts';

const readOrStoreBlockState: Handler<'blocks.state'> = ({ messageId, blockIndex, state, age = 0 }, { services }) => {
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

const answerBlock: Handler<'blocks.answer'> = async (params, context) => {
  const { services, secure, scope } = context;
  const { messageId, blockIndex, answer: given, clientId, doneCount, wording, pasted } = params;
  const block = { messageId, blockIndex };
  services.chats.requireMessage(messageId);
  const photos = await photosOfAnswer(services, { ...block, answer: given });
  const todo = await withAnswerSecrets(services, block, given, { secure, scope }, (answer) =>
    services.tasks.answer({
      ...block,
      answer,
      by: personOfCall(context),
      clientId,
      doneCount,
      wording,
      pasted,
      photos,
    }),
  );
  return todo ? { ok: true, taskId: todo.id } : { ok: true };
};

const handBackAppFile: Handler<'blocks.file'> = (params, { services }) => handBackFile(services, { ...params });
const maxLines = 100;

const listApps: Handler<'blocks.apps'> = (_, { services }) =>
  new MessageStore(services.db).withApps(maxLines).flatMap(({ id, conversationId, authorId, createdAt, body }) =>
    appBlocks(body).map(({ index, attrs: { title } }) => ({
      messageId: id,
      blockIndex: index,
      conversationId,
      title,
      authorId,
      createdAt,
    })),
  );

export const registerBlocksRpc = registrar(blockMethods, {
  'blocks.answer': { agent: 'open', run: answerBlock },
  'blocks.state': { agent: 'open', run: readOrStoreBlockState },
  'blocks.apps': { agent: 'open', run: listApps },
  'blocks.appHtml': { agent: 'open', run: getAppHtml },
  'blocks.sandboxUrl': { agent: 'open', run: getSandboxUrl },
  'blocks.sandboxDoc': { agent: 'open', run: getSandboxDoc },
  'blocks.event': { agent: 'open', colleague: 'member', run: sendAppEvent },
  'blocks.file': { agent: 'open', run: handBackAppFile },
});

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
