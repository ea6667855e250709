import { singleChoiceOf } from '../../../../common/blocks/answers/single-choice.ts';
import { errorText, throwUnavailable } from '../../../../common/errors.ts';
import { systemId } from '../../../../common/ids.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { readOldProfileNote, writeOldProfileNote } from '../../../../machine/companies/old-profile-note.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import { ownTopManager } from '../../../org/agents/own-agents.ts';
import type { Services } from '../../../services.ts';
import { currentSchema } from '../../../storage/data-file/schema-version.ts';
import { changeTakeover, readTakeover, reportPath, type TakeoverRecord } from '../../../storage/takeover-record.ts';
import { askAboutOldData } from './ask-about-old-data.ts';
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
  if (offer?.choice === 'restore' || consent?.choice === 'restore')
    void guardedAsync(services.log, 'old data not offered again', () => bringBack(services));
}

/** When it cannot, the person is told why, and offered it again. */
async function bringBack(services: Services): Promise<void> {
  const { host, log, paths } = services;
  log.info('old data: the person chose to bring the folder back; Tamsel restarts');
  try {
    if (!host.repairBringBack)
      throwUnavailable('Only the Tamsel app can bring it back. Open this company there, then answer again.');
    await host.repairBringBack(currentSchema);
  } catch (error) {
    const restoreProblem = errorText(error);
    log.warn('old data not brought back', { error: restoreProblem });
    const note = readOldProfileNote(paths.data);
    if (note) writeOldProfileNote(paths.data, { ...note, restoreOffered: undefined, restoreProblem });
    await askAboutOldData(services);
  }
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
