import { isPlainObject } from '../../../common/json.ts';
import type { DiskProblem, DiskRoom } from '../../../common/records/repair-state.ts';
import { currentSchema } from './schema-version.ts';

type UpgradeStage = DiskProblem | 'migration_failed' | 'data_unreadable' | 'schema_newer' | 'backup_failed';

/** The data file could not be opened or upgraded; the stage decides which repair the person is offered. */
export class UpgradeError extends Error {
  override readonly name = 'UpgradeError';
  readonly appSchema = currentSchema;
  readonly dataSchema?: number;
  readonly legacyFolder: boolean;
  readonly room?: DiskRoom;

  constructor(
    readonly stage: UpgradeStage,
    message: string,
    options: { dataSchema?: number; legacyFolder?: boolean; room?: DiskRoom } & ErrorOptions = {},
  ) {
    super(message, options);
    this.dataSchema = options.dataSchema;
    this.legacyFolder = options.legacyFolder ?? false;
    this.room = options.room;
  }
}

/** Judges by shape, because an error that crossed a process boundary has lost its class. */
export function isUpgradeError(thrown: unknown): thrown is UpgradeError {
  return isPlainObject(thrown) && thrown.name === 'UpgradeError' && typeof thrown.stage === 'string';
}
