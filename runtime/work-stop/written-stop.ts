import { guarded } from '../../machine/log/log.ts';
import type { Stop } from '../turns/journal/why-ended.ts';
import type { FarStopsNeeds } from './far-stops.ts';
import { tellHomes } from './far-stops.ts';

declare const isWritten: unique symbol;

/**
 * The end of a turn for good. A turn takes no other: were its stop known to this process alone, the next start would take it
 * for cut off, and go on with what the person stopped.
 */
export interface WrittenStop extends Stop {
  [isWritten]: true;
}

/** Writes it into the run itself, all at once with what else ends by it. A full disk must not keep that running. */
export function writeStop(
  services: FarStopsNeeds,
  runId: string,
  stop: Stop,
  endOthers: () => unknown = () => {},
): WrittenStop {
  const { db, runs, log } = services;
  const isNew = runs.get(runId)?.error === undefined;
  if (isNew) log.info('a turn is stopped', { runId, ...stop });
  const end = () => guarded(log, 'what a stopped turn had begun was not stopped', endOthers, { runId });
  const write = () =>
    db.tx(() => {
      runs.noteStop(runId, stop);
      end();
      return true;
    });
  if (!guarded(log, 'a stop was not written down', write, { runId })) end();
  const tell = () => isNew && tellHomes(services, runId);
  guarded(log, 'a stop was not told the other PCs', tell, { runId });
  return stop as WrittenStop;
}
