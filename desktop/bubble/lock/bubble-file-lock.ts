import { closeSync, constants, mkdirSync, openSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorText, systemErrorCode } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { type BubbleLock, type BubbleLockOptions, codeOf, heldElsewhere, heldHere } from './lock-options.ts';

/** macOS takes an exclusive lock as it opens a file; Node has no name for it. */
const exclusiveLock = 32;
const flags = constants.O_RDWR | constants.O_CREAT | constants.O_NOFOLLOW | constants.O_NONBLOCK | exclusiveLock;

/** Held for as long as the file is open, so it ends with the process. */
export function takeBubbleFileLock(
  options: BubbleLockOptions,
  open: (path: string) => number = (path) => openSync(path, flags, 0o600),
): BubbleLock {
  const { address, onOwn, onUnsupported, log, retryMs = 15 * secondMs, pollMs = 2 * secondMs } = options;
  const timers = options.timers ?? unrefTimers;
  let held: number | undefined;
  let timer: unknown;
  let disposed = false;
  let waits = false;
  let lastError = '';

  const letGo = () => {
    if (held !== undefined) closeSync(held);
    held = undefined;
  };
  const later = (ms: number) => {
    if (!disposed) timer = timers.set(() => void attemptLock(), ms);
  };
  async function attemptLock(): Promise<void> {
    if (disposed) return;
    try {
      mkdirSync(dirname(address), { recursive: true, mode: 0o700 });
      held = open(address);
    } catch (error) {
      return refused(error);
    }
    waits = false;
    lastError = '';
    log(heldHere);
    try {
      await onOwn();
    } catch (error) {
      log(`bubble not opened, lock let go: ${errorText(error) || 'error'}`);
      letGo();
      later(retryMs);
    }
  }
  function refused(error: unknown): void {
    const code = systemErrorCode(error) ?? '';
    if (code === 'EAGAIN' || code === 'EWOULDBLOCK') {
      if (!waits) log(heldElsewhere);
      waits = true;
      later(pollMs);
      return;
    }
    if (code === 'ENOTSUP' || code === 'EOPNOTSUPP') {
      disposed = true;
      log('bubble lock: this file system takes no lock, the first company alone shows the bubble');
      onUnsupported?.();
      return;
    }
    if (codeOf(error) !== lastError) log(`bubble lock not taken: ${codeOf(error)}`);
    lastError = codeOf(error);
    later(retryMs);
  }

  void attemptLock();
  return {
    get owned() {
      return held !== undefined;
    },
    dispose() {
      disposed = true;
      timers.clear(timer);
      letGo();
    },
  };
}
