import { secondMs } from '../../../common/time/durations.ts';
import type { QuitStep } from './run-quit-steps.ts';

export interface QuitActions {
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
export function quitSteps(actions: QuitActions, drained: boolean): QuitStep[] {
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
