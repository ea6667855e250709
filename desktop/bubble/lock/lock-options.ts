import { errorText, systemErrorCode } from '../../../common/errors.ts';
import type { Timers } from '../../../common/time/timers.ts';

export interface BubbleLockOptions {
  address: string;
  /** This company shows the bubble now. */
  onOwn(): unknown;
  /** Only on macOS: nobody can hold a lock there. */
  onUnsupported?(): void;
  log(line: string): void;
  retryMs?: number;
  pollMs?: number;
  timers?: Timers;
}

export interface BubbleLock {
  readonly owned: boolean;
  dispose(): void;
}

export const heldHere = 'bubble lock held: this company shows the bubble';
export const heldElsewhere = 'bubble lock held by another company: waiting';
export const codeOf = (error: unknown) => systemErrorCode(error) ?? (errorText(error) || 'error');
