import { join } from 'node:path';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText } from '../../../common/errors.ts';
import { isDiskProblem, type RepairProblem } from '../../../common/records/repair-state.ts';
import { redactText } from '../../../common/redaction/redact-text.ts';
import { firstChars, firstLine } from '../../../common/text/cut-text.ts';
import { type Clock, systemClock } from '../../../common/time/clock.ts';
import { type BootRecord, bootFileName, readBootRecord } from '../../../machine/companies/boot-record.ts';
import { diskProblemBehind, diskProblemNow } from '../../../machine/files/disk-problem.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { IdentityKeyUnavailable } from '../../devices/identity-key-unavailable.ts';
import { isUpgradeError } from '../../storage/data-file/upgrade-error.ts';
import { databaseFile } from '../../storage/data-paths.ts';

const maxAttempts = 3;
const maxErrorChars = 300;

/**
 * How the starts of this version went, so that a runtime that keeps dying comes up in repair instead.
 * The desktop's entry drives it; the headless runtime keeps none. Nothing here throws.
 */
export class BootState {
  readonly #file: string;
  readonly #dataFile: string;

  constructor(
    private readonly dataDir: string,
    private readonly clock: Clock = systemClock,
  ) {
    this.#file = join(dataDir, bootFileName);
    this.#dataFile = databaseFile({ data: dataDir });
  }

  read(): BootRecord | undefined {
    return readBootRecord(this.dataDir);
  }

  problem(version: string): RepairProblem | undefined {
    return this.#recordOf(version)?.repair;
  }

  /** Counts a start, before the services are built. When a problem comes back, this start has to go to repair. */
  begin(version: string): { attempt: number; problem?: RepairProblem } {
    const last = this.#recordOf(version);
    if (last?.repair) return { attempt: last.attempts, problem: last.repair };

    const unclean = last?.phase === 'starting' || last?.phase === 'up' ? last : undefined;
    const attempt = (unclean?.attempts ?? 0) + 1;
    if (!unclean || attempt <= maxAttempts) {
      this.#write({ version, attempts: attempt, phase: 'starting', lastError: unclean?.lastError });
      return { attempt };
    }
    const { attempts, lastError: detail } = unclean;
    const problem = dropUndefined<RepairProblem>({
      code: 'crash_loop',
      version,
      attempts,
      detail,
      at: this.clock.now(),
    });
    this.#write({ ...unclean, phase: 'repair', repair: problem });
    return { attempt: attempts, problem };
  }

  /** Records a failed start. Gives the problem when the company has to go to repair because of it. */
  failed(error: unknown, version: string): RepairProblem | undefined {
    const attempts = this.#recordOf(version)?.attempts ?? 1;
    const lastError = firstChars(redactText(firstLine(messageOf(error))), maxErrorChars);
    const cause = this.#causeOf(error, attempts, lastError);
    const problem = cause && dropUndefined<RepairProblem>({ ...cause, version, at: this.clock.now() });
    const repair = problem && isDiskProblem(problem) ? undefined : problem;
    this.#write({ version, attempts, phase: problem ? 'repair' : 'starting', lastError, repair });
    return problem;
  }

  /** What would cut this start off in the middle of its first steps. */
  diskProblem(version: string): RepairProblem | undefined {
    const code = diskProblemNow(this.#dataFile);
    return code && { code, version, at: this.clock.now() };
  }

  up(): void {
    this.#mark({ phase: 'up' });
  }

  stable(): void {
    this.#mark({ phase: 'stable', attempts: 0, lastError: undefined });
  }

  stopped(): void {
    this.#mark({ phase: 'stopped', attempts: 0, lastError: undefined });
  }

  clearRepair(): void {
    this.#write({ version: this.read()?.version ?? '', attempts: 0, phase: 'stopped' });
  }

  #causeOf(error: unknown, attempts: number, detail: string): Omit<RepairProblem, 'version' | 'at'> | undefined {
    if (isUpgradeError(error)) {
      const { stage, dataSchema, appSchema, legacyFolder, room } = error;
      return { code: stage, detail, dataSchema, appSchema, legacyFolder: legacyFolder || undefined, room };
    }
    if (error instanceof IdentityKeyUnavailable) {
      const { wrongHost, isLost } = error;
      return { code: 'device_key_unavailable', detail: wrongHost ? detail : undefined, keyLost: isLost || undefined };
    }
    const diskProblem = diskProblemBehind(error, this.#dataFile);
    if (diskProblem) return { code: diskProblem, detail };
    return attempts >= maxAttempts ? { code: 'crash_loop', detail, attempts } : undefined;
  }

  #recordOf(version: string): BootRecord | undefined {
    const record = this.read();
    return record?.version === version ? record : undefined;
  }

  #mark(change: Partial<BootRecord>): void {
    const record = this.read();
    if (record && !record.repair) this.#write({ ...record, ...change });
  }

  #write(record: Omit<BootRecord, 'at'>): void {
    try {
      writeFileAtomic(this.#file, `${JSON.stringify({ ...record, at: this.clock.now() })}\n`);
    } catch {
      // A record of the start must never be why a start fails.
    }
  }
}

/** An upgrade failure that crossed a process boundary is no `Error` any more. */
function messageOf(error: unknown): string {
  return isUpgradeError(error) ? String(error.message) : errorText(error);
}
