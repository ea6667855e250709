import { errorText, systemErrorCode } from '../../../common/errors.ts';
import type { Timers } from '../../../common/time/timers.ts';

export interface BubbleLockOptions {
  address: string;
  /** This company shows the bubble now. */
  onOwn(): unknown;
  /** Only on macOS: nobody can hold a lock there. */
  onUnsupported?(): void;
  /** To whoever shows the bubble: whether the person is in the window of a company that waits. */
  onOtherInFront?(inFront: boolean): void;
  log(line: string): void;
  retryMs?: number;
  pollMs?: number;
  timers?: Timers;
}

export interface BubbleLock {
  readonly owned: boolean;
  /** Tells whoever shows the bubble that the person is in this company's window. A lock that is a file cannot. */
  setInFront?(inFront: boolean): void;
  dispose(): void;
}

export const heldHere = 'bubble lock held: this company shows the bubble';
export const heldElsewhere = 'bubble lock held by another company: waiting';
export const codeOf = (error: unknown) => systemErrorCode(error) ?? (errorText(error) || 'error');
