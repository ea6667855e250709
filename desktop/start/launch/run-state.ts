import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { EachField } from '../../../common/columns.ts';
import { asNumber, isPlainObject } from '../../../common/json.ts';
import { type Clock, systemClock } from '../../../common/time/clock.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { type QuitCause, quitCauses, type RunState } from './decide-launch.ts';

const fileOf = (dataDir: string) => join(dataDir, 'run-state.json');

export function readRunState(dataDir: string): RunState | undefined {
  const stored = readJsonFile(fileOf(dataDir));
  if (!isPlainObject(stored)) return undefined;
  const { state, at, pid, ends, by, capped } = stored;
  if ((state !== 'running' && state !== 'quit') || asNumber(at) === undefined) return undefined;
  return {
    state,
    at: Number(at),
    pid: asNumber(pid),
    ends: Array.isArray(ends) ? ends.filter(Number.isFinite) : undefined,
    by: quitCauses.find((cause) => cause === by),
    capped: asNumber(capped),
  } satisfies EachField<RunState>;
}

export function writeRunState(dataDir: string, state: RunState): void {
  writeFileAtomic(fileOf(dataDir), `${JSON.stringify(state)}\n`);
}

/** Writes down why this run ends. What ended it first counts: the system's shutdown also asks every app to quit. */
export class RunStateFile {
  #by?: QuitCause;

  constructor(
    private readonly dataDir: string,
    private readonly clock: Clock = systemClock,
  ) {}

  /** Nothing while the app runs. */
  get by(): QuitCause | undefined {
    return this.#by;
  }

  quit(by: QuitCause): QuitCause {
    if (this.#by) return this.#by;
    this.#by = by;
    const ends = readRunState(this.dataDir)?.ends;
    attempt(() => writeRunState(this.dataDir, { state: 'quit', by, at: this.clock.now(), ends }));
    return by;
  }
}
