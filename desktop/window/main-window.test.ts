import { expect, test, vi } from 'vitest';
import { minuteMs } from '../../common/time/durations.ts';
import { ManualClock } from '../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../tests/support/manual-timers.ts';
import type { Screen } from '../platform/services.ts';
import { WindowChannel } from './channels/window-channel.ts';
import { MainWindow } from './main-window.ts';
import { playedWindow } from './played-window.test-support.ts';
import type { WindowState } from './state/window-state.ts';

const area = { x: 0, y: 0, width: 1920, height: 1040 };
const screen: Screen = { id: 1, area, workArea: area, scale: 1, primary: true };

interface Played {
  state?: WindowState;
  answer?: number;
  isNeeded?(): boolean;
  showsCalls?(): boolean;
}

function playedApp({
  state = { maximized: false },
  answer = 1,
  isNeeded = () => false,
  showsCalls = () => true,
}: Played = {}) {
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const opened: ReturnType<typeof playedWindow>[] = [];
  const saved: WindowState[] = [];
  const logged: string[] = [];
  const ask = vi.fn(async () => answer);
  const onPageGone = vi.fn();
  const closeAsked = vi.fn(() => main.close());
  const channel = new WindowChannel({ onReadyChange() {}, onLoaded() {}, timers });
  const main = new MainWindow({
    async openWindow(options) {
      const played = playedWindow(options);
      opened.push(played);
      return played.window;
    },
    services: {
      dialogs: { ask, choose: async () => [] },
      screens: { list: async () => [screen], capture: () => Promise.reject(new Error()) },
    },
    title: () => 'Tamsel',
    page: { icon: '', desktopApi: '', serve: async () => ({ status: 404 }), developerTools: false },
    channel,
    showsCalls,
    state,
    saveState: (next) => void saved.push(next),
    openOutside: async () => {},
    onOpen() {},
    isNeeded: async () => isNeeded(),
    closeAsked,
    onFocus() {},
    onPageGone,
    log: (line) => void logged.push(line),
    clock,
    timers,
  });
  return { main, channel, opened, saved, logged, ask, closeAsked, onPageGone, timers, now: () => opened.at(-1)! };
}

test('a window that is closed comes back where it was', async () => {
  const { main, opened, saved, now } = playedApp();
  await main.show();
  now().window.normalBounds = { x: 300, y: 200, width: 900, height: 700 };
  await main.close();
  expect(now().window.state.destroyed).toBe(true);
  expect(saved.at(-1)).toMatchObject({ bounds: { x: 300, width: 900 }, maximized: false });
  await main.show();
  expect(opened).toHaveLength(2);
  expect(now().window.normalBounds).toEqual({ x: 300, y: 200, width: 900, height: 700 });
});

test('a window whose screen was unplugged is brought back by the next click', async () => {
  const { main, now } = playedApp();
  await main.show();
  for (const [x, back] of [
    [1100, 1100],
    [1800, 1120],
    [2500, 560],
  ] as const) {
    now().window.normalBounds = { x, y: 100, width: 800, height: 600 };
    await main.show();
    expect(now().window.normalBounds.x).toBe(back);
  }
});

test('a page saves before its window closes, and one that cannot is kept out of sight', async () => {
  const { main, now, closeAsked, timers } = playedApp();
  await main.show();
  now().loads('done');
  for (const _ of 'twice') now().asksToClose();
  expect(closeAsked).toHaveBeenCalledOnce();
  expect(now().window.state).toMatchObject({ shown: false, destroyed: false });
  expect(now().channels()).toContain('app:prepare-restart');
  await timers.pass(3000);
  expect(now().window.state.destroyed).toBe(false);
  await main.show();
  expect(now().window.state.shown).toBe(true);
});

test('a live call outlives its window, which closes after it', async () => {
  const { main, now } = playedApp();
  await main.show();
  main.setVoiceLive(true);
  await main.close();
  expect(now().window.state).toMatchObject({ shown: false, destroyed: false });
  main.setVoiceLive(false);
  await vi.waitFor(() => expect(now().window.state.destroyed).toBe(true));
});

test('a call that nothing else shows keeps its window in the task bar', async () => {
  let hasBubble = false;
  const { main, now } = playedApp({ showsCalls: () => hasBubble });
  await main.show();
  main.setVoiceLive(true);
  await main.close();
  expect(now().window.state).toMatchObject({ shown: true, minimized: true });
  hasBubble = true;
  await main.show();
  await main.close();
  main.keepCallsInSight();
  expect(now().window.state).toMatchObject({ shown: false, minimized: false });
  hasBubble = false;
  main.keepCallsInSight();
  expect(now().window.state).toMatchObject({ shown: true, minimized: true });
});

test('a window in which others still work is kept out of sight until they have done', async () => {
  let needed = true;
  const { main, opened, now, timers } = playedApp({ isNeeded: () => needed });
  await main.show();
  await main.close();
  await timers.pass(5 * minuteMs);
  expect(now().window.state).toMatchObject({ shown: false, destroyed: false });
  needed = false;
  await timers.pass(2 * minuteMs);
  expect(now().window.state.destroyed).toBe(true);

  await main.loadForOthers();
  expect([opened.length, now().window.state.shown]).toEqual([2, false]);
  await main.show();
  await timers.pass(5 * minuteMs);
  expect(now().window.state.destroyed).toBe(false);
});

test('a page that crashes is loaded again, and the person is asked when it goes on crashing', async () => {
  const { main, now, ask, logged, onPageGone, timers } = playedApp({ answer: 1 });
  await main.show();
  for (let crash = 1; crash <= 4; crash++) {
    now().crashes();
    // Its call and its microphone are gone with it.
    expect(onPageGone).toHaveBeenCalledTimes(crash);
    await timers.pass(1000);
    expect(now().page.load).toHaveBeenCalledTimes(Math.min(1 + crash, 4));
  }
  expect(ask).toHaveBeenCalledOnce();
  expect(logged.at(-1)).toBe('renderer gone (crashed): stopped (repeated)');
  await vi.waitFor(() => expect(now().window.state.destroyed).toBe(true));
});

test('a page that did not load is loaded again, so that no window stays empty', async () => {
  const { main, now, timers } = playedApp();
  await main.load();
  vi.mocked(now().page.load).mockRejectedValueOnce(new Error('net::ERR_ABORTED'));
  now().crashes();
  await timers.pass(1000);
  // The first one, the one that failed, and the one after it.
  expect(now().page.load).toHaveBeenCalledTimes(3);
});

test('a page that never came is loaded again when the person opens the app', async () => {
  const { main, now, timers } = playedApp();
  await main.show();
  await timers.pass(20_000);
  await main.show();
  expect(now().page.load).toHaveBeenCalledTimes(2);
  now().loads('done');
  await timers.pass(20_000);
  await main.show();
  expect(now().page.load).toHaveBeenCalledTimes(2);
});

test('a browser that ends by itself gets a successor', async () => {
  const { main, opened, timers } = playedApp();
  await main.show();
  opened[0]!.window.destroy();
  await timers.pass(1000);
  expect(opened).toHaveLength(2);
  main.letGo();
  opened[1]!.window.destroy();
  await timers.pass(1000);
  expect(opened).toHaveLength(2);
});

test('a window that opened out of sight is maximized when it is first seen', async () => {
  const { main, now } = playedApp({ state: { maximized: true } });
  await main.load();
  expect(now().window.state).toMatchObject({ shown: false, maximized: false });
  await main.show();
  expect(now().window.state).toMatchObject({ shown: true, maximized: true });
});

test('its buttons follow the theme, and darken under a dialog', async () => {
  const { main, now } = playedApp();
  await main.show();
  main.applyTheme('dark');
  main.setTitleBarDim(true);
  const looks = now().window.setButtons.mock.calls.map(([look]) => look);
  expect(looks.map(({ symbols }) => symbols)).toEqual(expect.arrayContaining(['#5b5c5f', '#afafaf', '#464646']));
  expect(looks.at(-1)).toEqual({ symbols: '#464646', height: 47 });
});
