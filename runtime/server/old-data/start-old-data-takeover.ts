import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { guarded, guardedAsync } from '../../storage/log/log.ts';
import type { Services } from '../services.ts';
import { askAboutOldData } from './ask/ask-about-old-data.ts';
import { followOldDataAnswers } from './ask/follow-old-data-answers.ts';
import { takeOverOldData } from './take-over-old-data.ts';
import { readTakeover } from './takeover-record.ts';

/** Shortly after the start, so as not to hold it up. Gives the function that stops it. */
export function startOldDataTakeover(s: Services, delayMs = 3000): () => void {
  const stopping = new AbortController();
  const { signal } = stopping;
  const run = () => guardedAsync(s.log, 'old data takeover failed', () => takeOverAndAsk(s, signal));
  const timer = setTimeout(run, delayMs).unref();

  const ended = (taskId: string) =>
    setImmediate(() => signal.aborted || guarded(s.log, 'a to-do answer was not read', () => followIfOurs(s, taskId)));
  const stops = [
    s.bus.on('task.upserted', ({ id, status }) => isClosedStatus(status) && ended(id)),
    s.bus.on('task.removed', ({ id }) => ended(id)),
  ];
  return () => {
    stopping.abort();
    clearTimeout(timer);
    for (const stop of stops) stop();
  };
}

async function takeOverAndAsk(s: Services, stop: AbortSignal): Promise<void> {
  await takeOverOldData(s, stop);
  if (!stop.aborted) await askAboutOldData(s, stop);
  if (!stop.aborted) followOldDataAnswers(s);
}

function followIfOurs(s: Services, taskId: string): void {
  const record = readTakeover(s.paths);
  if (taskId === record?.consentTaskId || taskId === record?.restoreTaskId) followOldDataAnswers(s);
}
