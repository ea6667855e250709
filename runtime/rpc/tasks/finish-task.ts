import { dropUndefined } from '../../../common/columns.ts';
import { type Params, readOptionalEnum, readOptionalString } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { closedStatuses } from '../../../common/tasks/task-state.ts';
import { withAnswerSecrets } from '../../security/answer-secrets.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is, nullable, takesOnly } from '../schema.ts';
import { readAnswer, requireTask, taskField } from './task-params.ts';

const finishParams = takesOnly(
  'Ends a task as done or dropped; a to-do with a widget that is done is answered.',
  {
    id: is.id,
    status: nullable(is.oneOf(closedStatuses)),
    answer: is.anything,
    note: nullable(is.text()),
    clientId: nullable(is.text()),
  },
  ['id'],
);

export function addFinishTask(registry: RpcRegistry): void {
  registry.add('tasks.finish', { agent: 'open', params: finishParams }, async (params, { services, secure }) => {
    const { tasks } = services;
    const status = readOptionalEnum(params, 'status', closedStatuses) ?? 'done';
    const { answer: given, plainDone, summary, clientId } = readEnding(params, status);
    const { id: taskId, widget } = requireTask(services, params);

    // Whichever way it ends, the answer is stored: a password in it goes to the vault first.
    return withAnswerSecrets(services, { taskId }, given, { secure }, (answer) => {
      if (!widget || status !== 'done') return tasks.finish(taskId, { status, summary, answer }, humanId);
      return tasks.answer({ taskId, answer: answer ?? plainDone, by: humanId, clientId }) ?? tasks.requireView(taskId);
    });
  });
}

/** What a caller says with the end of a task. `plainDone` answers a widget when no answer is given. */
export function readEnding(params: Params, status: (typeof closedStatuses)[number]) {
  const answer = readAnswer(params);
  const note =
    readOptionalString(params, 'note', { max: 2000, multiline: true, allowEmpty: true })?.trim() || undefined;
  const summary = note ?? (status === 'done' ? 'Done' : 'Dropped');
  return { answer, plainDone: dropUndefined({ done: true, note }), summary, clientId: taskField.clientId(params) };
}
