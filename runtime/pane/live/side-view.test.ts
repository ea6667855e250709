import { expect, test, vi } from 'vitest';
import type { LiveInput } from '../../../common/browser/live-input.ts';
import type { HostSideView } from '../../../common/desktop/host-adapter.ts';
import type { JsonObject } from '../../../common/json.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { SideView } from './side-view.ts';

const page = { url: 'https://example.com/', title: 'Shop', back: true };
const meta = { deviceWidth: 800, deviceHeight: 600, offsetTop: 0, pageScaleFactor: 1 };
const [small, large] = [
  { width: 400, height: 300 },
  { width: 1200, height: 900 },
];
const click: LiveInput = { kind: 'mouse', type: 'down', x: 50, y: 50, width: 100, height: 100 };

/** A side view over a window that the test plays. */
async function sideView(window: Partial<HostSideView> = {}) {
  const services = await testServices();
  let push = (_: JsonObject) => {};
  const cast = vi.fn<HostSideView['cast']>(async () => ({ page }));
  const sent: unknown[] = [];
  const host = Object.assign(services.host, {
    sideView: {
      cast,
      nav: async () => {},
      input: async ({ commands }) => void sent.push(commands[0]?.params.text),
      onUpdate(listener) {
        push = listener;
        return () => {};
      },
      ...window,
    } satisfies HostSideView,
  });
  const view = new SideView({ ...services, host });
  return {
    view,
    cast,
    sent,
    clock: services.clock,
    push: (update: JsonObject) => push({ tab: 'web-a', page, live: true, ...update }),
  };
}

test('one picture serves all viewers, as large as the newest wish, and ends with the last of them', async () => {
  const { view, cast, clock } = await sideView();
  const leaveSmall = view.watch('web-a', 'phone', small);
  const leaveLarge = view.watch('web-a', 'owner', large);
  view.watch('web-a', 'owner', large)();
  expect((await view.current('web-a')).state).toMatchObject({ ...page, open: true, live: true });
  leaveLarge();
  leaveLarge();
  clock.advance(2000);
  view.watch('web-a', 'phone', small)();
  leaveSmall();
  const on = { tab: 'web-a', on: true };
  expect(cast.mock.calls.map(([asked]) => asked)).toEqual([
    { ...on, view: small },
    { ...on, view: large },
    { ...on, view: small },
    { ...on, view: small },
    { tab: 'web-a', on: false },
  ]);
  expect((await view.current('web-a')).state).toMatchObject({ live: false, url: '' });
});

test('a viewer gets what the window tells, and only what is new', async () => {
  const { view, push } = await sideView();
  const viewer = { caller: 'owner', view: 'web-a', gapMs: 0 };
  const pull = (after = {}) => view.pull(viewer, { after }, new AbortController().signal);
  const first = await pull();
  const next = pull({ state: first.state.at });
  push({ frame: { data: 'jpeg', meta } });
  const { frame, state } = await next;
  expect(frame).toMatchObject({ data: 'jpeg', width: 800, height: 600 });
  push({ frame: { data: 'jpeg', meta }, page: { ...page, editing: 1 } });
  const edited = await pull({ state: state.at, frame: frame?.at });
  expect([edited.frame, edited.state.editing, edited.state.at > state.at]).toEqual([undefined, 1, true]);
});

test('what is typed arrives in its order, also after a failure; a click waits for a picture', async () => {
  const { view, sent, push } = await sideView();
  view.watch('web-a', 'owner');
  await expect(view.input('web-a', click)).rejects.toThrow('no picture of this tab yet');
  const text = (letter: string) => view.input('web-a', { kind: 'text', text: letter });
  await Promise.all(['a', 'b', 'c'].map(text));
  expect(sent).toEqual(['a', 'b', 'c']);
  push({ frame: { data: 'jpeg', meta } });
  await view.input('web-a', click);
});

test('a tab that is gone, and a runtime without a window, say so', async () => {
  const { view } = await sideView({ cast: () => Promise.reject({ code: 'not_found', message: 'Gone.' }) });
  view.watch('web-a', 'owner');
  expect((await view.current('web-a')).state).toMatchObject({ open: false, error: 'Gone.' });
  const headless = (await testServices()).sideView;
  headless.watch('web-a', 'owner');
  expect((await headless.current('web-a')).state.error).toContain('only where the app window can open');
  await expect(headless.nav('web-a', { action: 'back' })).rejects.toThrow('only where the app window can open');
});
