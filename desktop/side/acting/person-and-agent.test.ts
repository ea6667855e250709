import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { SideStep } from '../../../common/browser/side-request.ts';
import { seededRandom } from '../../../common/pointer/seeded-random.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { openActingTab } from './acting-tab.test-support.ts';

const page = `<style>body > * { position: absolute; width: 100px; height: 40px }</style>
  <script>log = []; count = (type, twist) => log.filter(([one, turned]) => one === type && turned === twist).length;
    for (const type of ['pointerdown', 'pointerup'])
      addEventListener(type, (event) => log.push([type, event.twist, event.buttons]), true)</script>
  <button style="left: 10px; top: 10px">Agent's button</button>
  <input aria-label="Agent's field" style="left: 10px; top: 100px">
  <div role="application" tabindex="0" aria-label="Agent's pad" style="left: 10px; top: 200px">pad</div>
  <button style="left: 200px; top: 10px; touch-action: none">Agent's slider</button>
  <input id="own" style="left: 500px; top: 100px; width: 400px"><button style="left: 500px; top: 200px">Mine</button>`;

test('a person and an agent use a tab at once, and the person’s hand always counts', async () => {
  const { tab, heard, devtools, evaluate, named, run } = await openActingTab({ '/': page });
  const seed = Number(process.env.SEED ?? Math.floor(Math.random() * 1e9));
  const random = seededRandom(seed);
  const pick = <One>(all: readonly One[]) => all[Math.floor(random() * all.length)] as One;
  const steps: SideStep[] = [
    await named('click', { on: "Agent's button" }),
    await named('double_click', { on: "Agent's button" }),
    await named('fill', { on: "Agent's field", value: 'agent' }),
    await named('type', { on: "Agent's pad", value: 'xyz'.repeat(9) }),
    await named('press', { on: "Agent's pad", key: 'Enter' }),
    await named('drag', { on: "Agent's slider", toX: 300, toY: 300 }),
    await named('drag', { on: "Agent's slider", toX: 600, toY: 20 }),
  ];

  // Whatever the agent sends once its tab has heard of the person, but for letting go.
  const late: unknown[] = [];
  let stepSince = Number.POSITIVE_INFINITY;
  const call = devtools.call;
  devtools.call = (method, params = {}) => {
    const letsGo = params.type === 'mouseReleased' || params.type === 'keyUp';
    if (method.startsWith('Input.') && tab.personAt >= stepSince && !letsGo) late.push([method, params]);
    return call(method, params);
  };
  let isOver = false;
  const answers = new Set<string>();
  const agent = async () => {
    while (!isOver) {
      await sleep(5);
      if (tab.personActive(300)) continue;
      stepSince = Date.now();
      answers.add(await run(pick(steps), { motion: pick(['instant', 'glide'] as const) }));
      stepSince = Number.POSITIVE_INFINITY;
    }
  };
  const press = async ({ x, y }: Point) => {
    const button = { x, y, button: 'left', clickCount: 1 };
    await call('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y });
    await call('Input.dispatchMouseEvent', { type: 'mousePressed', ...button, buttons: 1 });
    await call('Input.dispatchMouseEvent', { type: 'mouseReleased', ...button });
  };

  const working = agent();
  let written = '';
  for (let turn = 0; turn < 15; turn++) {
    await sleep(700 * random());
    await press(
      pick([
        { x: 890, y: 120 },
        { x: 550, y: 220 },
      ]),
    );
    if ((await evaluate('document.activeElement.id')) !== 'own') continue;
    for (const key of String(100 + turn)) {
      await call('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
      await call('Input.dispatchKeyEvent', { type: 'keyUp', key });
      written += key;
    }
  }
  isOver = true;
  await working;
  await sleep(200);

  const presses = heard.filter(({ action }) => action === 'click').length;
  expect({ seed, late, presses }).toEqual({ seed, late: [], presses: await evaluate(`count('pointerdown', 0)`) });
  expect({ seed, held: await evaluate(`count('pointerdown', 1) - count('pointerup', 1)`) }).toEqual({ seed, held: 0 });
  // A letter that was on its way to the agent's pad may follow the keyboard.
  const own = String(await evaluate('own.value'));
  expect({ seed, own: own.replace(/[xyz]/g, '') }).toEqual({ seed, own: written });
  expect([...answers].some((answer) => answer.includes('The person'))).toBe(true);
}, 120_000);

test('a touch of the person in the middle of a drag lets go at once', async () => {
  const { tab, named, run, evaluate, devtools } = await openActingTab({ '/': page });
  const drag = await named('drag', { on: "Agent's slider", toX: 700, toY: 500 });
  const dragging = run(drag, { motion: 'human', pace: 4 });
  await expect.poll(() => evaluate(`count('pointerdown', 1)`), { timeout: 10_000, interval: 5 }).toBe(1);
  await devtools.call('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 500, y: 400 });
  const since = performance.now();
  expect(await dragging).toMatch(
    /^The person used this tab during the drag, so it was let go .* Take a snapshot first/,
  );
  expect(performance.now() - since).toBeLessThan(1000);
  expect(await evaluate(`count('pointerup', 1)`)).toBe(1);
  expect(tab.personActive()).toBe(true);
}, 60_000);

test('a drag that is still on its way selects nothing where the person presses', async () => {
  const { evaluate, devtools } = await openActingTab({ '/': page });
  const mouse = (type: string, x: number, more: object) =>
    devtools.call('Input.dispatchMouseEvent', { type, x, y: 120, button: 'left', buttons: 1, clickCount: 1, ...more });
  await evaluate('own.value = "typed by the person"');
  await mouse('mousePressed', 890, {});
  await mouse('mouseMoved', 510, { pointerType: 'mouse', twist: 1 });
  await mouse('mouseReleased', 890, {});
  expect(await evaluate('own.selectionEnd - own.selectionStart')).toBe(0);
  // The person may select all the same.
  await mouse('mousePressed', 890, {});
  await mouse('mouseMoved', 510, {});
  await mouse('mouseReleased', 510, {});
  expect(await evaluate('own.selectionEnd - own.selectionStart')).toBeGreaterThan(10);
}, 60_000);

test('no page passes an agent’s keys off as the person’s, or hides the person’s hand', async () => {
  const hanging = `<script>hang = () => { for (const end = Date.now() + 1500; Date.now() < end; ); }</script>
    <div role="application" tabindex="0" aria-label="Pad" onkeydown="if (event.key === 'b') setTimeout(hang)">pad</div>`;
  const { named, run, heard, evaluate, click, press } = await openActingTab({ '/': hanging });
  expect(await run(await named('type', { on: 'Pad', value: 'ab' }))).toBe('done');
  // What it tells of "b" comes when it goes on.
  await sleep(1000);
  await evaluate('new Promise((next) => setTimeout(next, 300))');
  expect(heard).toEqual([]);

  await evaluate(`document.open(), document.write('<input>'), document.close()`);
  await sleep(300);
  await click({ x: 30, y: 20 });
  await press('x');
  await expect.poll(() => heard.map(({ action }) => action)).toEqual(expect.arrayContaining(['click', 'type']));
}, 60_000);

test('two agents take turns with the pointer, and a person who comes from the tab to say yes is waited for', async () => {
  const { named, run, describe, evaluate, click } = await openActingTab({ '/': page });
  const drag = await named('drag', { on: "Agent's slider", toX: 300, toY: 300 });
  const button = await named('click', { on: "Agent's button" });
  expect(await Promise.all([run(drag, { motion: 'glide' }), run(button, { worker: 'bob' })])).toEqual(['done', 'done']);
  expect(await evaluate('log.map(([type]) => type.slice(7)).join()')).toBe('down,up,down,up');
  await click({ x: 550, y: 220 });
  await sleep(50);
  expect(await describe(button)).toMatchObject({ name: "Agent's button" });
}, 60_000);
