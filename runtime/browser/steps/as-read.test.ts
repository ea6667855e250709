import { expect, test } from 'vitest';
import type { ElementTarget } from '../../../common/browser/element-target.ts';
import { changingPages, redrawnList } from '../../../common/in-page/changing-pages.test-support.ts';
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
