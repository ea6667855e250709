import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';
import { goesOnTexts, unreachedText, type WorkState } from '../../../common/records/work-state.ts';
import { countOf, firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { OthersStopped } from '../../../machine/companies/stop-other-companies.ts';
import type { Shortcuts } from '../../platform/services.ts';
import type { RuntimeClient } from '../../runtime/runtime-client.ts';
import { stopShortcut } from './stop-shortcut.ts';
import type { TrayIcon } from './tray-icon.ts';

interface WorkStopOptions {
  rpc: Pick<RuntimeClient, 'call' | 'on' | 'subscribe'>;
  shortcuts: Shortcuts | undefined;
  tray: Pick<TrayIcon, 'setWorkStop'>;
  notify(title: string, body: string): void;
  /** Stops the other companies of this PC. */
  stopOthers?(): Promise<Pick<OthersStopped, 'goOn'>>;
  log(line: string): void;
  timers?: Timers;
}

const retryMs = 10 * secondMs;

/** The person's emergency stop for all agent work on this PC. Its keys are held only while agents work. */
export class WorkStop {
  readonly #timers: Timers;
  #started = false;
  #state?: WorkState;
  #wanted = false;
  #registered = false;
  #registering = false;
  #stopping?: Promise<void>;
  #retry: unknown;

  constructor(private readonly options: WorkStopOptions) {
    this.#timers = options.timers ?? unrefTimers;
  }

  async start(): Promise<void> {
    const { rpc } = this.options;
    if (!this.#started) {
      this.#started = true;
      rpc.on('work.state', (state) => this.#apply(state));
      await rpc.subscribe('system');
    }
    this.#apply(await rpc.call('work.state'));
  }

  /** The runtime is gone for now. */
  reset(): void {
    this.#state = undefined;
    this.#render();
  }

  stop(): Promise<void> {
    this.#stopping ??= this.#stop().finally(() => (this.#stopping = undefined));
    return this.#stopping;
  }

  async resume(): Promise<void> {
    try {
      this.#apply(await this.options.rpc.call('work.resume'));
    } catch (error) {
      this.options.log(`agent work not resumed: ${reasonOf(error)}`);
    }
  }

  dispose(): void {
    this.#state = undefined;
    this.#setWanted(false);
  }

  async #stop(): Promise<void> {
    const { rpc, notify, log, stopOthers } = this.options;
    // This company's own stop waits for no other one.
    const others = stopOthers?.();
    others?.catch(() => {});
    try {
      const state = await rpc.call('work.stop');
      this.#apply(state);
      const { goOn = [] } = (await others) ?? {};
      if (goOn.length > 0) {
        const { title, body } = goesOnTexts(goOn, state);
        log(`agent work goes on in other companies: ${goOn.length}`);
        return notify(title, body);
      }
      const ended = state.stoppedRuns ?? 0;
      const runs = ended > 0 ? `${countOf(ended, 'running turn')} ${ended === 1 ? 'was' : 'were'} ended. ` : '';
      const unreached = unreachedText(state);
      const nothing = unreached ? `${unreached}. Nothing else` : 'Nothing';
      notify('Agent work stopped', `${runs}${nothing} runs until you press Resume (tray or window).`);
    } catch (error) {
      log(`agent work not stopped: ${reasonOf(error)}`);
      notify('Agent work was not stopped', 'Try again from the tray, or use Stop all agent work in the window.');
    }
  }

  #apply(state: WorkState): void {
    if (this.#state && state.at < this.#state.at) return;
    this.#state = state;
    this.#render();
  }

  #render(): void {
    const state = this.#state;
    this.#setWanted(state !== undefined && !state.stopped && state.working);
    this.#showEntry();
  }

  #showEntry(): void {
    const { tray } = this.options;
    const state = this.#state;
    if (!state) tray.setWorkStop(undefined);
    else if (!state.stopped) tray.setWorkStop({ kind: 'ready', shortcut: this.#registered });
    else tray.setWorkStop({ kind: 'stopped', ...(state.stoppedFrom && { from: state.stoppedFrom }) });
  }

  #setWanted(wanted: boolean): void {
    const isNew = wanted && !this.#wanted;
    this.#wanted = wanted;
    if (wanted && !this.#registered) void this.#register(isNew);
    if (!wanted && this.#registered) this.#release();
    this.#timers.clear(this.#retry);
    this.#retry = wanted && !this.#registered ? this.#timers.set(() => this.#render(), retryMs) : undefined;
  }

  async #register(isNew: boolean): Promise<void> {
    const { shortcuts, log } = this.options;
    if (!shortcuts || this.#registering) return;
    this.#registering = true;
    const got = await shortcuts.register(stopShortcut.keys, () => void this.stop()).catch(() => false);
    this.#registering = false;
    this.#registered = got;
    if (got && !this.#wanted) this.#release();
    if (!got && isNew) log('agent work: the stop shortcut is taken by another app or company');
    this.#showEntry();
  }

  #release(): void {
    this.#registered = false;
    attempt(() => this.options.shortcuts?.release(stopShortcut.keys));
  }
}

const reasonOf = (error: unknown) => (error instanceof Error ? firstChars(errorText(error), 200) : 'error');
