import { closeSync, rmSync } from 'node:fs';
import { tmpdir, uptime } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { systemErrorCode } from '../../../../common/errors.ts';
import { openSync } from '../../../../machine/files/open-file.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import type { DesktopBroker } from '../broker/desktop-broker.ts';
import type { SignInAfterRestart } from './sign-in-after-restart.ts';
import { isLockDue } from './sign-in-status.ts';

interface Steps {
  broker: Pick<DesktopBroker, 'reachable'>;
  signal: AbortSignal;
  /** The desktop is there some time after Windows starts the app. */
  desktopMs?: number;
  bootAt?: number;
  lock?(): Promise<void>;
  folder?: string;
}

type Needed = Pick<Services, 'log' | 'clock' | 'supervisor'>;

/** Nobody is there after a sign-in that nobody made, so the screen is locked, by one of the PC's companies. */
export async function lockAfterSignIn(services: Needed, signIn: SignInAfterRestart, steps: Steps): Promise<void> {
  const { broker, signal, desktopMs = 5000, lock = () => lockWindows(services), folder = tmpdir() } = steps;
  const { log, clock } = services;
  await guardedAsync(log, 'sign-in after restart: lock not confirmed', async () => {
    await sleep(desktopMs, undefined, { ref: false });
    if (signal.aborted || !broker.reachable()) return;
    const status = await signIn.status();
    if (status.suspended) log.warn('sign-in after restart is suspended', { reason: status.reason });
    const bootAt = steps.bootAt ?? clock.now() - uptime() * 1000;
    const isDue = (now = status) => isLockDue(now, { now: clock.now(), bootAt });
    if (!isDue()) return;

    const marker = join(folder, `tamsel-signin-lock-${status.lastSignInAt}`);
    if (!take(marker)) return;
    let isLocked = false;
    let isTold = false;
    try {
      const again = await signIn.status();
      if (signal.aborted || again.lastSignInAt !== status.lastSignInAt || !isDue(again)) return;
      await lock();
      isLocked = true;
      log.info('screen lock requested after the automatic sign-in');
      await signIn.ask('signin_handled');
      isTold = true;
    } finally {
      // Until the broker knows, the marker keeps the other companies from locking again.
      if (!isLocked || isTold) rmSync(marker, { force: true });
    }
  });
}

/** False when another company has it. */
function take(marker: string): boolean {
  try {
    closeSync(openSync(marker, 'wx'));
    return true;
  } catch (error) {
    if (systemErrorCode(error) === 'EEXIST') return false;
    throw error;
  }
}

async function lockWindows({ supervisor }: Needed): Promise<void> {
  const call = { command: 'rundll32.exe', args: ['user32.dll,LockWorkStation'], stdio: 'ignore' } as const;
  const code = await supervisor.spawn({ ...call, owner: 'computer:lock', kind: 'light' }).exited;
  if (code !== 0) throw new Error(`LockWorkStation helper exited with ${code ?? 'a signal'}`);
}
