import { expect, test, vi } from 'vitest';
import { deferred } from '../../../common/deferred.ts';
import type { WorkState } from '../../../common/records/work-state.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import type { MenuEntry } from '../../platform/services.ts';
import type { RuntimeClient } from '../../runtime/runtime-client.ts';
import { TrayIcon } from './tray-icon.ts';
import { WorkStop } from './work-stop.ts';

function playedTray() {
  let menu: MenuEntry[] = [];
  let text = '';
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const answers: Record<string, WorkState | Error> = {};
  let tell: (state: WorkState) => void = () => {};
  const call = vi.fn(async (method: string) => {
    const answer = answers[method];
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const rpc = {
    call,
    on: (_: string, listener: typeof tell) => (tell = listener),
    subscribe: async () => () => {},
  } as unknown as RuntimeClient;
  const shortcuts = { register: vi.fn(async (_keys: string, _run: () => void) => true), release: vi.fn() };
  const tray = new TrayIcon({
    tray: {
      show() {},
      hide() {},
      isSeen: async () => true,
      setText: (next) => (text = next),
      setMenu: (next) => (menu = next),
    },
    icon: '',
    name: () => 'Tamsel',
    platform: 'linux',
    open() {},
    quit() {},
    stopWork() {},
    resumeWork() {},
  });
  tray.create();
  const notices: string[] = [];
  const logged: string[] = [];
  const stopOthers = vi.fn(async () => ({ goOn: [] as string[] }));
  const workStop = new WorkStop({
    rpc,
    stopOthers,
    shortcuts,
    tray,
    notify: (title, body) => void notices.push(`${title}: ${body}`),
    log: (line) => void logged.push(line),
    timers,
  });
  return {
    tray,
    workStop,
    stopOthers,
    shortcuts,
    timers,
    answers,
    notices,
    logged,
    call,
    tell: (state: Partial<WorkState>) => tell({ stopped: false, working: false, at: 1, ...state }),
    text: () => text,
    labels: () =>
      menu.map((entry) => (entry === 'line' ? '-' : [entry.label, entry.shortcut].filter(Boolean).join(' '))),
  };
}

test('the keys that stop all work are held only while agents work', async () => {
  const { workStop, answers, shortcuts, labels, tell, timers, logged } = playedTray();
  answers['work.state'] = { stopped: false, working: false, at: 1 };
  await workStop.start();
  expect(shortcuts.register).not.toHaveBeenCalled();
  shortcuts.register.mockResolvedValueOnce(false);
  tell({ working: true, at: 2 });
  await vi.waitFor(() => expect(logged).toHaveLength(1));
  expect(labels()).toEqual(['Open', 'Stop all agent work', '-', 'Quit']);
  await timers.pass(10_000);
  await vi.waitFor(() => expect(labels()[1]).toBe('Stop all agent work Ctrl+Alt+Shift+X'));
  expect(logged).toHaveLength(1);
  tell({ working: false, at: 3 });
  expect(shortcuts.release).toHaveBeenCalledOnce();
  expect(timers.pending.size).toBe(0);
});

test('a stop is said in the tray and in a notice, and older news changes nothing', async () => {
  const { workStop, answers, call, tell, labels, text, notices } = playedTray();
  answers['work.state'] = { stopped: false, working: true, at: 1 };
  answers['work.stop'] = { stopped: true, working: false, at: 5, stoppedRuns: 2 };
  await workStop.start();
  await Promise.all([workStop.stop(), workStop.stop()]);
  expect(call.mock.calls.filter(([method]) => method === 'work.stop')).toHaveLength(1);
  tell({ working: true, at: 4 });
  expect(labels()[1]).toBe('Resume agent work');
  expect(text()).toBe('Tamsel – Agent work stopped');
  expect(notices).toEqual([
    'Agent work stopped: 2 running turns were ended. Nothing runs until you press Resume (tray or window).',
  ]);
  answers['work.stop'] = { stopped: true, working: false, at: 6, unreached: ['Laptop'] };
  await workStop.stop();
  expect(notices[1]).toMatch(/: Not reached yet: Laptop\. Nothing else runs until you press Resume/);
  answers['work.stop'] = new Error('gone');
  await workStop.stop();
  expect(notices[2]).toMatch(/^Agent work was not stopped: /);
});

test('a stop that another company does not follow is no success, and holds up nothing here', async () => {
  const { workStop, stopOthers, answers, labels, notices, logged } = playedTray();
  const other = deferred<void>();
  stopOthers.mockImplementationOnce(async () => {
    await other.promise;
    return { goOn: ['Studio'] };
  });
  answers['work.stop'] = { stopped: true, working: false, at: 5, unreached: ['Laptop'] };
  const stopping = workStop.stop();
  await vi.waitFor(() => expect(labels()[1]).toBe('Resume agent work'));
  other.resolve();
  await stopping;
  expect(notices).toEqual([
    'Agent work goes on in Studio: Stop it in its window. Not reached yet: Laptop. All else has stopped.',
  ]);
  expect(logged).toEqual(['agent work goes on in other companies: 1']);
});

test('the tray counts what waits, and "Quit" names what rings next', () => {
  const { tray, text, labels } = playedTray();
  tray.setBadge({ count: 1000 });
  expect(text()).toBe('Tamsel (999+)');
  tray.setBadge({ count: 0, atQuit: '“Call Bo” still rings 17:00' });
  expect([text(), labels().at(-1)]).toEqual(['Tamsel', 'Quit – “Call Bo” still rings 17:00']);
});

test('the menu stays as it is from the quit on until the icon has left', async () => {
  const { tray, workStop, answers, labels } = playedTray();
  answers['work.state'] = { stopped: false, working: true, at: 1 };
  await workStop.start();
  const before = labels();
  expect(before).toContain('Stop all agent work');
  tray.letGo();
  workStop.reset();
  expect(labels()).toEqual(before);
});
