import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RuntimeEvents } from '../../common/events.ts';
import type { PointerPoint } from '../../common/records/pointer.ts';
import type { Screen } from '../platform/services.ts';
import type { OverlayOptions } from '../platform/shell.ts';
import { installCursorPage } from './cursor-page.ts';
import { ScreenCursors } from './screen-cursors.ts';

const screenAt = (id: number, x: number, scale: number): Screen => {
  const area = { x, y: 0, width: 1000, height: 800 };
  return { id, area, workArea: area, scale, primary: id === 0 };
};
const ben = { kind: 'agent', id: 'a', name: 'Ben' } as const;

/** Two screens, the right one twice as fine, and all that happens over them. */
async function twoScreens() {
  const seen: string[] = [];
  const screens = [screenAt(0, 0, 1), screenAt(1, 1000, 2)];
  let hear = (_: RuntimeEvents['pointers.changed']) => {};
  const cursors = new ScreenCursors({
    rpc: {
      on: (_: string, listener: unknown) => {
        hear = listener as typeof hear;
        return () => seen.push('unheard');
      },
      subscribe: async () => () => seen.push('unsubscribed'),
    },
    openOverlay: async ({ area: { x } }: OverlayOptions) => ({
      show: () => seen.push(`${x} shown`),
      hide: () => seen.push(`${x} hidden`),
      run: async (script: string) => seen.push(`${x} ${script}`),
      destroy: () => seen.push(`${x} closed`),
    }),
    screens: { list: async () => screens },
    log: (line) => seen.push(line),
  });
  await cursors.start();
  return {
    cursors,
    screens,
    /** Gives what happened over the screens. */
    async point(at: number, given: Partial<PointerPoint>, surface = 'screen:local') {
      hear({ surface, points: [{ surface, actor: ben, x: 10, y: 10, at, ...given }] });
      await vi.advanceTimersByTimeAsync(0);
      return seen.splice(0);
    },
    async after(ms: number) {
      await vi.advanceTimersByTimeAsync(ms);
      return seen.splice(0);
    },
  };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("an agent's arrow goes along its way, and over to another screen", async () => {
  const { point, after } = await twoScreens();
  expect(await point(1, {})).toEqual([
    '0 shown',
    '0 drawAt(1,"a","Ben","#d9480f",[{"x":10,"y":10,"t":0,"r":0}],false)',
  ]);
  expect(await point(1, { x: 500 })).toEqual([]);
  const path = [
    { x: 10, y: 10, t: 0 },
    { x: 1200, y: 300, t: 400 },
  ];
  const [gone, , drawn] = await point(2, { path, action: 'click' });
  expect(gone).toBe('0 gone("a")');
  expect(drawn).toMatch(/^1000 drawAt\(2,.*\{"x":100,"y":150,"t":400,"r":0\}\],true\)$/);
  expect(await after(5399)).toEqual([]);
  expect(await after(1)).toEqual(['0 hidden', '1000 hidden']);
  expect(await point(3, {})).toEqual([
    '1000 shown',
    '1000 gone("a")',
    '0 shown',
    expect.stringContaining('0 drawAt(3'),
  ]);
  expect(await after(305_000)).toEqual(['0 hidden', '1000 hidden', '0 closed', '1000 closed']);
});

test.each<[string, Partial<PointerPoint>, string?]>([
  ['a person', { actor: { kind: 'person', id: 'human', name: 'Ann' } }],
  ['an agent in a browser', {}, 'agent:a/t1'],
])('%s is not drawn', async (_, given, surface) => {
  const { point } = await twoScreens();
  expect(await point(1, given, surface)).toEqual([]);
});

test('a screen that changed is covered anew, and at the end nothing stays', async () => {
  const { cursors, screens, point, after } = await twoScreens();
  await point(1, {});
  screens[0] = screenAt(0, 0, 2);
  expect(await point(2, {})).toEqual(['0 closed', '0 shown', expect.stringContaining('{"x":5,"y":5,')]);
  cursors.dispose();
  expect(await after(0)).toEqual(['unheard', 'unsubscribed', '0 closed']);
});

test('a report that comes late leaves out what is over', () => {
  vi.setSystemTime(1000);
  const draw = vi.fn();
  installCursorPage(() => ({ draw, hide() {} }) as never);
  const steps = [0, 100, 200].map((t) => ({ x: t, y: 0, t, r: 3 }));
  const { drawAt } = globalThis as unknown as { drawAt(...given: unknown[]): void };
  for (const at of [850, 500]) drawAt(at, 'a', 'Ben', '#fff', steps, false);
  expect(draw.mock.calls.map(([, , , path]) => path)).toEqual([
    [{ x: 200, y: 0, t: 50, r: 3 }],
    [{ x: 200, y: 0, t: 0, r: 0 }],
  ]);
});
