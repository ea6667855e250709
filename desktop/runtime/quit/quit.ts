import { errorText } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { type WayOut, waysOut } from '../../tabs/page/ways-out.ts';
import type { DesktopLog } from '../log/desktop-log.ts';
import { type QuitStep, runQuitSteps } from './run-quit-steps.ts';

interface QuitHooks {
  /** The person decides whether the websites in the window may go. */
  mayLeave(): Promise<boolean>;
  /** An update wanted this quit, but its installer did not start: the app goes on. */
  isFailedUpdateQuit(): boolean;
  /** The window lets go, and the reason of the quit is written down. */
  begin(): void;
  cleanup: (() => void)[];
  /** An update has already stopped everything for this quit. */
  commitDrainedQuit(): boolean;
  quitReadyLine(): string | undefined;
  actions(): QuitActions;
  /** Lets the system start the app when something is due. */
  armDueStart(): unknown;
  /** Closes the shell, after which the process ends. */
  end(): unknown;
  exit(code: number): void;
  log: DesktopLog;
  timers?: Timers;
}

/** Who wants the app to end. */
export type QuitWish = Extract<WayOut, 'quit' | 'app must end' | 'update installs'>;

const forcedExitMs = 10 * secondMs;

/** Ends the app in order, whatever hangs. */
export class Quit {
  #running = false;
  #asking?: Promise<boolean>;

  constructor(private readonly hooks: QuitHooks) {}

  /** For every wish to quit: the window's, the tray's, the system's. */
  async quit(wish: QuitWish): Promise<void> {
    const { hooks } = this;
    const { log } = hooks;
    if (this.#running) return;
    if (hooks.isFailedUpdateQuit()) {
      log.line('update quit cancelled: installer did not start');
      return;
    }
    if (waysOut[wish] === 'asks' && !(await this.#mayLeave())) return;
    // Whoever does not wait for the answer was faster.
    if (this.#running) return;
    this.#running = true;
    for (const step of [() => hooks.begin(), ...hooks.cleanup]) this.#guarded(step);
    log.line('quitting');
    try {
      const drained = hooks.commitDrainedQuit();
      const ready = drained && hooks.quitReadyLine();
      if (ready) log.line(ready);
      await runQuitSteps(quitSteps(hooks.actions(), drained), log);
      await hooks.armDueStart();
    } catch (error) {
      log.line(`quit step failed: ${errorText(error)}`);
    }
    this.#forceExit();
    log.close();
    this.#guarded(() => hooks.end());
  }

  /** They may press "Quit" again while they are asked. */
  #mayLeave(): Promise<boolean> {
    this.#asking ??= this.hooks
      .mayLeave()
      .catch(() => true)
      .finally(() => (this.#asking = undefined));
    return this.#asking;
  }

  #guarded(step: () => unknown): void {
    try {
      step();
    } catch (error) {
      this.hooks.log.line(`quit step failed: ${errorText(error)}`);
    }
  }

  /** Nobody else would end a process that something keeps alive. */
  #forceExit(): void {
    const { log, exit, timers = unrefTimers } = this.hooks;
    timers.set(() => {
      log.line('drained quit did not end the app; forcing exit');
      exit(0);
    }, forcedExitMs);
  }
}

interface QuitActions {
  /** Has the page save what is being written. Says whether it did. */
  flushDrafts(): Promise<boolean>;
  disposeUpdates(): unknown;
  stopRuntime(): Promise<void>;
  releasePower(): void;
  destroyTray(): void;
  /** Tells other devices, through the runtime. Says whether something should wake this PC for them. */
  bye?(): Promise<{ sleeper: boolean }>;
  /** Decides by the goodbye's answer, which is missing when nobody answered. */
  startSleeper?(answer: { sleeper: boolean } | undefined): unknown;
}

/** An update that quits has already done the rest. */
function quitSteps(actions: QuitActions, drained: boolean): QuitStep[] {
  const { bye, startSleeper } = actions;
  const updates: QuitStep = { name: 'updates', run: () => actions.disposeUpdates() };
  const last: QuitStep[] = [
    { name: 'power', run: () => actions.releasePower() },
    { name: 'tray', run: () => actions.destroyTray() },
  ];
  if (drained) return [updates, ...last];

  let answer: { sleeper: boolean } | undefined;
  const sayBye = async () => {
    answer = await bye?.call(actions);
  };
  return [
    { name: 'drafts', run: () => actions.flushDrafts(), timeoutMs: 4 * secondMs },
    updates,
    ...(bye ? [{ name: 'bye', run: sayBye, timeoutMs: 8 * secondMs }] : []),
    { name: 'runtime', run: () => actions.stopRuntime(), timeoutMs: 10 * secondMs },
    ...(startSleeper ? [{ name: 'wake helper', run: () => startSleeper.call(actions, answer) }] : []),
    ...last,
  ];
}
