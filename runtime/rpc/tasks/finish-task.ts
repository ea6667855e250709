import { dropUndefined } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import { withAnswerSecrets } from '../../security/answer-secrets.ts';
import type { Handler } from '../registrar.ts';

export const finishTask: Handler<'tasks.finish'> = async (params, { services, secure, scope }) => {
  const { tasks } = services;
  const { status, answer: given, plainDone, summary, sent } = readEnding(params);
  const { id: taskId, widget } = tasks.require(params.id);

  // Whichever way it ends, the answer is stored: a password in it goes to the vault first.
  return withAnswerSecrets(services, { taskId }, given, { secure, scope }, (answer) => {
    if (!widget || status !== 'done') return tasks.finish(taskId, { status, summary, answer }, humanId);
    return tasks.answer({ taskId, answer: answer ?? plainDone, by: humanId, ...sent }) ?? tasks.requireView(taskId);
  });
};

/** What a caller says with the end of a task. `plainDone` answers a widget when no answer is given. */
export function readEnding({ status = 'done', answer, note: typed, clientId, doneCount }: ParamsOf<'tasks.finish'>) {
  const note = typed?.trim() || undefined;
  const summary = note ?? (status === 'done' ? 'Done' : 'Dropped');
  return { status, answer, plainDone: dropUndefined({ done: true, note }), summary, sent: { clientId, doneCount } };
}
