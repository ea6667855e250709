import { expect, test } from 'vitest';
import type { ElementTarget } from '../../../common/browser/element-target.ts';
import { changingPages, livelyPages, redrawnList } from '../../../common/in-page/changing-pages.test-support.ts';
import { agentBrowsers, ownBrowser, webSites } from '../browser.test-support.ts';

const mara = ownBrowser('mara');
const withLog = (html: string) => `<script>log = []</script><h1>Today</h1>${html}`;

test('a press meets what the agent read, or nothing', async () => {
  const { manager } = agentBrowsers();
  const { at } = await webSites((path) => withLog(changingPages[decodeURIComponent(path.slice(1))]?.html ?? ''));
  for (const [what, { change, button, reaches }] of Object.entries(changingPages)) {
    const { snapshot } = await manager.open(mara, { url: at('1', `/${encodeURIComponent(what)}`) });
    const ref = new RegExp(`button "${button}" \\[ref=(\\w+)\\]`).exec(snapshot)?.[1];
    const { page } = await manager.tabOf(mara);
    await page.evaluate(change);
    const { failure, changes } = await manager.batch(mara, {
      steps: [{ action: 'click', target: { ref } }],
      motion: 'instant',
    });
    const log = await page.evaluate('log');
    expect({ what, log, failure }).toEqual({
      what,
      log: reaches === undefined ? [] : [reaches],
      failure: reaches === undefined ? expect.stringContaining('is not what I read there') : undefined,
    });
    // It reads the page as it is now, and its next press is right.
    if (reaches === undefined) expect(changes.full).toBe(true);
  }
}, 120_000);

test('a place in a list is that of what the agent read there, and words are what they say now', async () => {
  const { manager } = agentBrowsers();
  const { at } = await webSites(() => withLog(redrawnList.html));
  await manager.open(mara, { url: at('1') });
  const { page } = await manager.tabOf(mara);
  const press = async (target: ElementTarget) =>
    (await manager.batch(mara, { steps: [{ action: 'click', target }], motion: 'instant' })).failure;
  for (const target of [{ role: 'button', name: 'Delete', nth: 1 }, { css: 'li:nth-child(2) button' }]) {
    await page.evaluate(redrawnList.change);
    expect(await press(target)).toContain('is not what I read there');
    await manager.open(mara, { url: at('1') });
  }
  await page.evaluate(redrawnList.change);
  expect(await press({ text: 'Newsletter' })).toBeUndefined();
  expect(await page.evaluate('log')).toEqual([]);
}, 60_000);

test('an agent gets on where a page changes by itself, or by what the agent does', async () => {
  const { manager } = agentBrowsers();
  const { at } = await webSites((path) => withLog(livelyPages[decodeURIComponent(path.slice(1))]?.html ?? ''));
  for (const [what, { html: _, steps, ...expected }] of Object.entries(livelyPages)) {
    let { snapshot } = await manager.open(mara, { url: at('1', `/${encodeURIComponent(what)}`) });
    const { page } = await manager.tabOf(mara);
    let refusals = 0;
    for (let done = 0; done < steps.length && refusals < 5; ) {
      const refs = steps.slice(done).map((name) => new RegExp(`button "${name}" \\[ref=(\\w+)\\]`).exec(snapshot)?.[1]);
      await page.evaluate(`globalThis.change?.(${refusals})`);
      const batch = refs.map((ref) => ({ action: 'click' as const, target: { ref } }));
      const ran = await manager.batch(mara, { steps: batch, motion: 'instant' });
      if (ran.failure) refusals++;
      ({ snapshot } = ran);
      done += ran.done;
    }
    expect({ what, log: await page.evaluate('log.join()'), refusals }).toEqual({ what, ...expected });
  }
}, 60_000);
