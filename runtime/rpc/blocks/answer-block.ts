import { humanId } from '../../../common/ids.ts';
import { withAnswerSecrets } from '../../security/answer-secrets.ts';
import type { Handler } from '../registrar.ts';

export const answerBlock: Handler<'blocks.answer'> = async (params, { services, secure }) => {
  const { messageId, blockIndex, answer: given, clientId } = params;
  const block = { messageId, blockIndex };
  services.chats.requireMessage(messageId);
  const todo = await withAnswerSecrets(services, block, given, { secure }, (answer) =>
    services.tasks.answer({ ...block, answer, by: humanId, clientId }),
  );
  return todo ? { ok: true, taskId: todo.id } : { ok: true };
};
