import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';
import { ComputerUse } from '../computer-use.ts';
import { BusyScreen, nodesOf, type Paper, sends } from './busy-screen.test-support.ts';

// For a long run: RUNS=500 FIRST_RUN=100 npm run play-long -- runtime/computer/random-screens/random-screens.test.ts
const [count, first] = [Number(process.env.RUNS ?? 3), Number(process.env.FIRST_RUN ?? 1)];

async function playScreens(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const pick = <Item>(from: readonly Item[]) => from[random(from.length)] as Item;
  const log: string[] = [];
  const { services, mara } = await testCompany();
  const { security, settings } = services;
  settings.update({ security: { mode: 'trust', message: 'ask', money: 'ask' } });
  const screen = new BusyScreen();
  const { helper, sent } = screen;
  services.computer = new ComputerUse(services, { helper, platform: 'linux' });

  let number = 10;
  const write = (kind: Paper['kind']) =>
    kind === 'thunderbird'
      ? { to: pick(['eva@y.example', 'bob@z.example']), text: `Words ${++number}` }
      : { to: `${++number}.00 €`, text: '' };
  const place = (): Paper['place'] => [random(3) * 50, random(3) * 40];
  const paper = (): Paper => {
    const kind = pick(['thunderbird', 'thunderbird', 'shop-app'] as const);
    return { hwnd: ++number, kind, ...write(kind), place: place(), shift: random(4) };
  };
  screen.papers = [paper(), paper(), paper()];
  const change = (with_: (one: Paper) => Partial<Paper>) => {
    const one = pick(screen.papers);
    Object.assign(one, with_(one));
  };
  const befalls: Record<string, () => unknown> = {
    'nothing happens': () => {},
    'one is written anew': () => change(({ kind }) => write(kind)),
    'buttons move': () => change(() => ({ shift: random(4) })),
    'a window moves': () => change(() => ({ place: place() })),
    'another window gets its number': () => change(({ hwnd }) => ({ ...paper(), hwnd })),
    'one comes to the front': () => screen.raise(pick(screen.papers)),
    'a while passes': () => pause(210),
  };
  // Also between any two looks. A click that nobody was asked about goes where it lands.
  let isAsked = false;
  const call = helper.call.bind(helper);
  helper.call = async (op, args, options) => {
    if ((isAsked || op === 'windows') && random(8) === 0) screen.raise(pick(screen.papers));
    return call(op, args, options);
  };

  const use = toolsOf(services, mara);
  const yeses: string[] = [];
  for (let step = 0; step < 16; step++) {
    isAsked = false;
    await befalls[pick(Object.keys(befalls))]?.();
    await use('computer.windows');
    const wanted = pick(screen.papers);
    const { hwnd: window, kind } = wanted;
    const [x = 0, y = 0] = nodesOf(wanted)[1]?.rect ?? [];
    const tree = await use('computer.ui_tree', { window });
    const [, ref = 'e0'] = new RegExp(`"${sends[kind]}" \\[ref=(e\\d+)`).exec(tree.text) ?? [];
    const motion = pick(['instant', 'glide']);
    const click = { x: x + 5, y: y + 5, motion };
    const batch = [
      { tool: 'act', args: { window, action: 'focus_window' } },
      { tool: 'click', args: click },
    ];
    const [tool, args] = pick<[string, JsonObject]>(
      kind === 'shop-app'
        ? [['drag', { x1: x + 5, y1: y + 5, x2: x + 250, y2: y + 5, motion }]]
        : [
            ['click', click],
            ['act', { window, name: 'Send', action: 'click', motion }],
            ['act', { ref, action: 'invoke' }],
            ['key', { keys: 'ctrl+enter' }],
            ['batch', { steps: batch }],
          ],
    );
    log.push(`${tool} ${JSON.stringify(args)} in ${JSON.stringify(wanted)}`);
    const before = sent.length;
    let isDone = false;
    const running = use(`computer.${tool}`, args).finally(() => (isDone = true));
    for (;;) {
      await expect.poll(() => isDone || security.requests().length > 0, { interval: 1, timeout: 9000 }).toBe(true);
      const [request] = security.requests();
      if (!request) break;
      isAsked = true;
      const [what, choice] = [pick(Object.keys(befalls)), pick(['once', 'once', 'decline'] as const)];
      if (choice === 'once') yeses.push(`${request.summary}\n${request.text}`);
      log.push(`  asked: ${request.summary}; ${what}; ${choice}`);
      await befalls[what]?.();
      security.answer(request.id, choice);
    }
    log.push(`  ${(await running).text.slice(0, 150)}`);
    for (const { to, text } of sent.slice(before)) {
      const yes = yeses.findIndex((shown) => shown.includes(to) && shown.includes(text));
      expect(yes, `"${text}" to ${to} was read and allowed – seed ${seed}:\n${log.join('\n')}`).not.toBe(-1);
      yeses.splice(yes, 1);
    }
  }
}

test(
  'nothing is sent or paid on a busy screen but what the person read and allowed',
  async () => {
    for (let seed = first; seed < first + count; seed++) await playScreens(seed);
  },
  timeForRuns(count),
);
