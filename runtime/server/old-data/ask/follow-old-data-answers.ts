import { singleChoiceOf } from '../../../../common/blocks/answers/single-choice.ts';
import { systemId } from '../../../../common/ids.ts';
import { topManager } from '../../../../common/org/top-manager.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { changeTakeover, readTakeover, reportPath, type TakeoverRecord } from '../takeover-record.ts';
import { bringOldDataBack } from './bring-back.ts';
import { oldDataOrigin, recoverNotes } from './texts.ts';

/** Acts on the to-dos that are closed or gone. Each answer is stored before it is acted on, so it counts once. */
export function followOldDataAnswers(s: Services): void {
  const record = readTakeover(s.paths);
  if (!record) return;
  const offer = record.restoreSettled ? undefined : answerTo(s, record.restoreTaskId);
  if (offer) changeTakeover(s.paths, { restoreSettled: true });

  const consent = record.answer ? undefined : answerTo(s, record.consentTaskId);
  if (consent?.choice === 'yes') giveRecovery(s, record);
  else if (consent?.choice === 'restore') changeTakeover(s.paths, { answer: 'restore' });
  else if (consent) {
    changeTakeover(s.paths, { answer: 'no' });
    s.log.info('old data: the person said no; nothing more happens');
  }
  if (offer?.choice === 'restore' || consent?.choice === 'restore') void bringOldDataBack(s);
}

/** Nothing while the to-do is open or was never made. */
function answerTo({ tasks }: Services, taskId: string | undefined): { choice?: string } | undefined {
  if (!taskId) return undefined;
  const todo = tasks.get(taskId);
  return !todo || isClosedStatus(todo.status) ? { choice: singleChoiceOf(todo) } : undefined;
}

function giveRecovery(s: Services, { at, source }: TakeoverRecord): void {
  const manager = topManager(s.org.list());
  if (!manager) return;
  const task = s.tasks.create(
    {
      title: 'Bring back what the person wants from the old Tamsel data',
      doneWhen:
        'What the person chose from the old data is back, or they said stop; the result names what came back and what stays in the old folder.',
      notes: recoverNotes(source, reportPath(s.paths)),
      assigneeKind: 'agent',
      assigneeId: manager.id,
      createdBy: systemId,
      origin: oldDataOrigin,
    },
    { clientId: `old-data:recover:${at}` },
  );
  changeTakeover(s.paths, { answer: 'yes', recoverTaskId: task.id });
  s.log.info('old data: the person said yes', { taskId: task.id, agentId: manager.id });
}
