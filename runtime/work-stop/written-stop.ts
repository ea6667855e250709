import { guarded } from '../../machine/log/log.ts';
import type { Stop } from '../turns/journal/why-ended.ts';
import type { FarStopsNeeds } from './far-stops.ts';
import { tellHomes } from './far-stops.ts';

// Every stop is written where work begins again, and read there:
//   of a turn, a chat, an archived agent        in the run (`writeStop`); at the start, by `endStoppedRuns`
//   of what was begun and waits to go on        its wakes end at once (`endBegunWork`)
//   of a part                                   in the part and its run; at the start, by `reconcileSplits`
//   of a task: taken, dropped, deleted          in the task; at the start, by `endTakenWork`, and as it comes from another PC
//   of an agent that is paused                  in its record; before each turn
//   of work on another PC                       here, until that PC has it (`keepFarStop`)
//   of a turn here that another may take over   here, until that PC has it (`tellHomes`)
//   of all work                                 in `kv`, on each of the person's PCs; before anything begins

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
