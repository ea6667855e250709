import { guarded } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';

declare const isWritten: unique symbol;

/**
 * The end of a turn for good. A turn takes no other: were its stop known to this process alone, the next start would take it
 * for cut off, and go on with what the person stopped.
 */
export interface WrittenStop {
  why: string;
  [isWritten]: true;
}

/** Writes it into the run itself, all at once with what else ends by it. A full disk must not keep that running. */
export function writeStop(
  { db, runs, log }: Pick<Services, 'db' | 'runs' | 'log'>,
  runId: string,
  why: string,
  endOthers: () => unknown = () => {},
): WrittenStop {
  const end = () => guarded(log, 'what a stopped turn had begun was not stopped', endOthers, { runId });
  const write = () =>
    db.tx(() => {
      runs.noteStop(runId, why);
      end();
      return true;
    });
  if (!guarded(log, 'a stop was not written down', write, { runId })) end();
  return { why } as WrittenStop;
}
