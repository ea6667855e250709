import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { readTakeover } from '../../storage/takeover-record.ts';
import { askAboutOldData } from './ask/ask-about-old-data.ts';
import { followOldDataAnswers } from './ask/follow-old-data-answers.ts';
import { takeOverOldData } from './take-over-old-data.ts';

/**
 * Begins the takeover after a delay, which keeps the runtime's start quick. Gives a function that stops the takeover.
 */
export function startOldDataTakeover(services: Services, delayMs = 3000): () => void {
  const stopping = new AbortController();
  const { signal } = stopping;
  const run = () => guardedAsync(services.log, 'old data takeover failed', () => takeOverAndAsk(services, signal));
  const timer = setTimeout(run, delayMs).unref();

  const ended = (taskId: string) =>
    setImmediate(
      () =>
        signal.aborted || guarded(services.log, 'a to-do answer was not read', () => followIfOurs(services, taskId)),
    );
  const stops = [
    services.bus.on('task.upserted', ({ id, status }) => isClosedStatus(status) && ended(id)),
    services.bus.on('task.removed', ({ id }) => ended(id)),
  ];
  return () => {
    stopping.abort();
    clearTimeout(timer);
    for (const stop of stops) stop();
  };
}

async function takeOverAndAsk(services: Services, stop: AbortSignal): Promise<void> {
  await takeOverOldData(services, stop);
  if (!stop.aborted) await askAboutOldData(services, stop);
  if (!stop.aborted) followOldDataAnswers(services);
}

function followIfOurs(services: Services, taskId: string): void {
  const record = readTakeover(services.paths);
  if (taskId === record?.consentTaskId || taskId === record?.restoreTaskId) followOldDataAnswers(services);
}
