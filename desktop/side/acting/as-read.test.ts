import { expect, test } from 'vitest';
import { changingPages, livelyPages, redrawnList } from '../../../common/in-page/changing-pages.test-support.ts';
import { findOnPage } from '../read-page.ts';
import { takePicture } from '../reading/take-picture.ts';
import { openActingTab } from './acting-tab.test-support.ts';

const changed = /is not what I read there: the page changed meanwhile/;

test('a press in the person’s tab meets what the agent read, or nothing', async () => {
  const pages = Object.entries(changingPages).map(([, { html }], at) => [
    `/${at}`,
    `<script>log = []</script><h1>Today</h1>${html}`,
  ]);
  const { named, run, evaluate, load } = await openActingTab(Object.fromEntries(pages));
  for (const [at, [what, { change, button, reaches }]] of Object.entries(changingPages).entries()) {
    await load(`/${at}`);
    const step = await named('click', { on: button });
    await evaluate(change);
    const answer = await run(step);
    expect({ what, log: await evaluate('log'), answer }).toEqual({
      what,
      log: reaches === undefined ? [] : [reaches],
      answer: reaches === undefined ? expect.stringMatching(changed) : 'done',
    });
  }
}, 120_000);

test('a place in a list is that of what the agent read there', async () => {
  const page = await openActingTab({ '/': `<script>log = []</script>${redrawnList.html}` });
  const { open, run, evaluate, refOf } = page;
  await refOf('Delete');
  await evaluate(redrawnList.change);
  const asked = { action: 'find', agent: { id: 'ann', name: 'Ann' }, query: 'button Delete', forStep: true } as const;
  const [, ref] = [...((await findOnPage(open, asked)).text ?? '').matchAll(/\[ref=(\w+)\]/g)].map(([, one]) => one);
  expect(await run({ action: 'click', ref, named: 'place' })).toMatch(changed);
  expect(await run({ action: 'click', ref, named: 'words' })).toBe('done');
  expect(await evaluate('log')).toEqual(['Price list Delete']);
}, 60_000);

test('a point of a picture is pressed while the same lies there', async () => {
  const bin = (what: string) => `<p><button onclick="log.push('${what}')">Delete</button> ${what}</p>`;
  const page = `<script>log = []</script><div id="list">${bin('Newsletter')}${bin('Price list')}</div>
    <button style="position: fixed; top: 300px; left: 0" onclick="menu.hidden = false">Menu</button>
    <button id="menu" hidden style="position: fixed; top: 400px; left: 0" onclick="log.push('chosen')">Entry</button>`;
  const { run, evaluate, open } = await openActingTab({ '/': page });
  const place = `(({ x, y }) => ({ x: x + 9, y: y + 9 }))(document.querySelector('button').getBoundingClientRect())`;
  const { x, y } = (await evaluate(place)) as { x: number; y: number };
  await takePicture(open);
  await evaluate(`list.insertAdjacentHTML('afterbegin', ${JSON.stringify(bin('Holiday photos'))})`);
  await run({ action: 'click', x, y });
  expect(await run({ action: 'drag', x, y, toX: 500, toY: 500 })).toMatch(changed);
  // What its own press opens can't be in the picture yet.
  expect(await run({ action: 'click', x: 9, y: 309 })).toBe('done');
  expect(await run({ action: 'click', x: 9, y: 409 })).toBe('done');
  expect(await evaluate('log')).toEqual(['chosen']);
  await takePicture(open);
  expect(await run({ action: 'click', x, y })).toBe('done');
  expect(await evaluate('log')).toEqual(['chosen', 'Holiday photos']);
}, 60_000);

test('an agent gets on where its own steps change the page', async () => {
  const pages = Object.values(livelyPages).filter(({ refusals }) => refusals === 0);
  const { refOf, run, evaluate, load } = await openActingTab(
    Object.fromEntries(pages.map(({ html }, at) => [`/${at}`, `<script>log = []</script>${html}`])),
  );
  for (const [at, { steps, log }] of pages.entries()) {
    await load(`/${at}`);
    const refs = new Map<string, string>();
    for (const name of steps) refs.set(name, await refOf(name));
    for (const name of steps) expect(await run({ action: 'click', ref: refs.get(name) })).toBe('done');
    expect(await evaluate('log.join()')).toBe(log);
  }
}, 60_000);
