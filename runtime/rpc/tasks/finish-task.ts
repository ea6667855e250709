import { dropUndefined } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { closedStatuses } from '../../../common/tasks/task-state.ts';
import { withAnswerSecrets } from '../../security/answer-secrets.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { readOptionalEnum, readOptionalString, rejectOversizedParam } from '../params.ts';
import { is, orNull, takesOnly } from '../schema.ts';
import { requireTask, taskField } from './task-params.ts';

const maxAnswerChars = 262_144;

const finishParams = takesOnly(
  'Ends a task as done or dropped; a to-do with a widget that is done is answered.',
  {
    id: is.id,
    status: orNull(is.oneOf(closedStatuses)),
    answer: is.anything,
    note: orNull(is.text()),
    clientId: orNull(is.text()),
  },
  ['id'],
);

export function addFinishTask(registry: RpcRegistry): void {
  registry.add('tasks.finish', { agent: 'open', params: finishParams }, async (params, { services, secure }) => {
    const { tasks } = services;
    const status = readOptionalEnum(params, 'status', closedStatuses) ?? 'done';
    const note =
      readOptionalString(params, 'note', { max: 2000, multiline: true, allowEmpty: true })?.trim() || undefined;
    const clientId = taskField.clientId(params);
    const { id: taskId, widget } = requireTask(services, params);
    const given = params.answer ?? undefined;
    rejectOversizedParam('answer', given, maxAnswerChars);

    // Whichever way it ends, the answer is stored: a password in it goes to the vault first.
    return withAnswerSecrets(services, { taskId }, given, { secure }, (answer) => {
      if (widget && status === 'done') {
        const input = { taskId, answer: answer ?? dropUndefined({ done: true, note }), by: humanId, clientId };
        return tasks.answer(input) ?? tasks.requireView(taskId);
      }
      return tasks.finish(
        taskId,
        { status, summary: note ?? (status === 'done' ? 'Done' : 'Dropped'), answer },
        humanId,
      );
    });
  });
}
