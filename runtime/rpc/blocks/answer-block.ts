import { humanId } from '../../../common/ids.ts';
import { withAnswerSecrets } from '../../security/answer-secrets.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is, nullable } from '../schema.ts';
import { readAnswer, taskField } from '../tasks/task-params.ts';
import { blockRule, readBlockRef } from './block-params.ts';

const rule = blockRule('Answers an ask block or a mini-app to-do.', {
  answer: is.anything,
  clientId: nullable(is.text()),
});

export function addAnswerBlock(registry: RpcRegistry): void {
  registry.add('blocks.answer', rule, async (params, { services, secure }) => {
    const block = readBlockRef(params);
    const given = readAnswer(params);
    const clientId = taskField.clientId(params);
    services.chats.requireMessage(block.messageId);
    const todo = await withAnswerSecrets(services, block, given, { secure }, (answer) =>
      services.tasks.answer({ ...block, answer, by: humanId, clientId }),
    );
    return todo ? { ok: true, taskId: todo.id } : { ok: true };
  });
}
