import { expect, test } from 'vitest';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { DesktopLog } from '../log/desktop-log.ts';
import { Quit } from './quit.ts';
import { runQuitSteps } from './run-quit-steps.ts';

function setUp(hooks: { drained?: boolean; failedUpdate?: boolean; mayLeave?(): Promise<boolean> } = {}) {
  const done: unknown[] = [];
  const note = (what: string) => () => void done.push(what);
  const timers = new ManualTimers(new ManualClock());
  const quit = new Quit({
    mayLeave: hooks.mayLeave ?? (async () => true),
    isFailedUpdateQuit: () => hooks.failedUpdate ?? false,
    begin: note('begin'),
    cleanup: [
      () => {
        throw new Error('Broken.');
      },
      note('cleaned'),
    ],
    commitDrainedQuit: () => hooks.drained ?? false,
    quitReadyLine: () => 'ready for the update',
    actions: () => ({
      flushDrafts: async () => {
        done.push('drafts');
        return true;
      },
      disposeUpdates: note('updates'),
      bye: async () => ({ sleeper: true }),
      stopRuntime: () => Promise.reject(new Error('Stuck.')),
      startSleeper: (answer) => void done.push(['sleeper', answer]),
      releasePower: note('power'),
      destroyTray: note('tray'),
    }),
    armDueStart: note('due start'),
    end: note('end'),
    exit: (code) => void done.push(['exit', code]),
    log: new DesktopLog({ dir: tempFolder(), echo: false }),
    timers,
  });
  return { quit, done, timers };
}

test('a quit goes through every step once, whatever fails, and ends a process that stays', async () => {
  const { quit, done, timers } = setUp();
  await Promise.all([quit.quit('quit'), quit.quit('quit')]);
  const steps = ['drafts', 'updates', ['sleeper', { sleeper: true }], 'power', 'tray'];
  expect(done.splice(0)).toEqual(['begin', 'cleaned', ...steps, 'due start', 'end']);
  await timers.pass(10_000);
  expect(done).toEqual([['exit', 0]]);
});

test('an update has stopped the runtime already, or calls its quit off', async () => {
  const drained = setUp({ drained: true });
  await drained.quit.quit('update installs');
  expect(drained.done).toEqual(['begin', 'cleaned', 'updates', 'power', 'tray', 'due start', 'end']);
  const failed = setUp({ failedUpdate: true });
  await failed.quit.quit('update installs');
  expect(failed.done).toEqual([]);
});

test('the person may stay for what they have not sent, and a system that ends does not wait for their answer', async () => {
  const staying = setUp({ mayLeave: async () => false });
  await staying.quit.quit('quit');
  expect(staying.done).toEqual([]);
  let answer = (_: boolean) => {};
  const asked = setUp({ mayLeave: () => new Promise((resolve) => (answer = resolve)) });
  const quitting = asked.quit.quit('quit');
  await asked.quit.quit('app must end');
  answer(true);
  await quitting;
  expect(asked.done.filter((step) => step === 'begin' || step === 'end')).toEqual(['begin', 'end']);
});

test('a step that hangs holds up neither the next one nor, in sum, the quit', async () => {
  const lines: string[] = [];
  const log = { line: (text: string) => void lines.push(text) };
  const hang = () => new Promise(() => {});
  const after = { name: 'after', run: () => log.line('after') };
  await runQuitSteps([{ name: 'slow', run: hang, timeoutMs: 1 }, after], log);
  await runQuitSteps([{ name: 'slower', run: hang }, after], log, 1);
  expect(lines).toEqual([
    'shutdown step "slow" timed out',
    'after',
    'shutdown did not finish in time; quitting anyway',
  ]);
});
