import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { agentBrowsers, webSites } from '../browser.test-support.ts';

test('for others than the owner no public name leads into the owner’s network, however it gets there', async () => {
  const { at } = await webSites((path) =>
    path === '/away' ? { to: at('1').replace('127.0.0.1', 'router.example') } : path,
  );
  // For the browser alone the name leads here, as when it changed since anybody looked.
  const folder = tempFolder();
  const rules = '--host-resolver-rules="MAP *.example 127.0.0.1"';
  writeFileSync(join(folder, 'chromium'), `#!/bin/sh\nexec /usr/bin/chromium ${rules} "$@"\n`, { mode: 0o755 });
  let isForOthers = true;
  const { manager } = agentBrowsers({
    rules: { active: () => true, publicOnly: () => isForOthers },
    env: { PATH: `${folder}:/usr/bin:/bin` },
  });
  const named = at('1', '/secret-page').replace('127.0.0.1', 'router.example');
  for (const url of [named, at('1', '/away')]) {
    await expect(manager.open('mara', { url })).rejects.toThrow("router.example leads into the owner's own network");
    expect((await manager.snapshot('mara')).url).toBe('about:blank');
  }
  isForOthers = false;
  expect((await manager.open('mara', { url: named })).snapshot).toContain('secret-page');
}, 90_000);
