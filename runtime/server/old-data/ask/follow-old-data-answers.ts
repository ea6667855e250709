import { singleChoiceOf } from '../../../../common/blocks/answers/single-choice.ts';
import { systemId } from '../../../../common/ids.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { ownTopManager } from '../../../org/agents/own-agents.ts';
import type { Services } from '../../../services.ts';
import { changeTakeover, readTakeover, reportPath, type TakeoverRecord } from '../../../storage/takeover-record.ts';
import { bringOldDataBack } from './bring-back.ts';
import { oldDataOrigin, recoverNotes } from './texts.ts';

/** Acts on the to-dos that are closed or gone. Each answer is stored before it is acted on, so it counts once. */
export function followOldDataAnswers(services: Services): void {
  const record = readTakeover(services.paths);
  if (!record) return;
  const offer = record.restoreSettled ? undefined : answerTo(services, record.restoreTaskId);
  if (offer) changeTakeover(services.paths, { restoreSettled: true });

  const consent = record.answer ? undefined : answerTo(services, record.consentTaskId);
  if (consent?.choice === 'yes') giveRecovery(services, record);
  else if (consent?.choice === 'restore') changeTakeover(services.paths, { answer: 'restore' });
  else if (consent) {
    changeTakeover(services.paths, { answer: 'no' });
    services.log.info('old data: the person said no; nothing more happens');
  }
  if (offer?.choice === 'restore' || consent?.choice === 'restore') void bringOldDataBack(services);
}

/** Nothing while the to-do is open or was never made. */
function answerTo({ tasks }: Services, taskId: string | undefined): { choice?: string } | undefined {
  if (!taskId) return undefined;
  const todo = tasks.get(taskId);
  return !todo || isClosedStatus(todo.status) ? { choice: singleChoiceOf(todo) } : undefined;
}

function giveRecovery(services: Services, { at, source }: TakeoverRecord): void {
  const manager = ownTopManager(services);
  if (!manager) return;
  const task = services.tasks.create(
    {
      title: 'Bring back what the person wants from the old Tamsel data',
      doneWhen:
        'What the person chose from the old data is back, or they said stop; the result names what came back and what stays in the old folder.',
      notes: recoverNotes(source, reportPath(services.paths)),
      assigneeKind: 'agent',
      assigneeId: manager.id,
      createdBy: systemId,
      origin: oldDataOrigin,
    },
    { clientId: `old-data:recover:${at}` },
  );
  changeTakeover(services.paths, { answer: 'yes', recoverTaskId: task.id });
  services.log.info('old data: the person said yes', { taskId: task.id, agentId: manager.id });
}
