import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { standInSite } from '../../../tests/support/stand-in-site.ts';
import { realTabs } from '../../side/real-tabs.test-support.ts';

test.each([
  ['once', 'while (true);'],
  ['again and again', 'setInterval(() => { while (true); }, 10); while (true);'],
  ['until its process ends', 'setTimeout = () => Infinity; while (true);'],
])('a page that hangs %s is free to go', async (_, script) => {
  const site = await standInSite({
    '/': `<script>onload = () => setTimeout(() => { ${script} }, 100)</script>`,
    '/next': '<title>Next</title>',
  });
  const tab = await realTabs().open(site.url);
  await sleep(300);
  await tab.free();
  await tab.load(`${site.url}/next`);
  await expect.poll(() => tab.state.title).toBe('Next');
});
