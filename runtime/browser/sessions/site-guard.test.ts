import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { agentBrowsers, ownBrowser, webSites } from '../browser.test-support.ts';

const mara = ownBrowser('mara');

/** For the browser alone, names lead here, as when they changed since anybody looked. */
function chromiumWith(...flags: string[]): Record<string, string> {
  const folder = tempFolder();
  const given = ['--host-resolver-rules="MAP *.example 127.0.0.1"', ...flags].join(' ');
  writeFileSync(join(folder, 'chromium'), `#!/bin/sh\nexec /usr/bin/chromium ${given} "$@"\n`, { mode: 0o755 });
  return { PATH: `${folder}:/usr/bin:/bin` };
}

test('for others than the owner no public name leads into the owner’s network, however it gets there', async () => {
  const named = (path: string) => at('1', path).replace('127.0.0.1', 'router.example');
  const { at } = await webSites((path) => {
    if (path === '/away') return { to: named('/') };
    return path === '/link' ? `<a href="${named('/secret-page')}">on</a>` : path;
  });
  let isForOthers = true;
  const { manager } = agentBrowsers({
    rules: { active: () => true, publicOnly: () => isForOthers },
    env: chromiumWith(),
  });
  const refusal = "router.example leads into the owner's own network";
  for (const url of [named('/secret-page'), at('1', '/away')]) {
    await expect(manager.open(mara, { url })).rejects.toThrow(refusal);
    expect((await manager.snapshot(mara)).url).toBe('about:blank');
  }
  await manager.open(mara, { url: at('1', '/link') });
  const clicked = await manager.batch(mara, { steps: [{ action: 'click', target: { text: 'on' } }] });
  expect(clicked).toMatchObject({ url: 'about:blank', changes: { text: expect.stringContaining(refusal) } });
  expect(JSON.stringify(clicked)).not.toContain('secret-page');
  isForOthers = false;
  expect((await manager.open(mara, { url: named('/secret-page') })).snapshot).toContain('secret-page');
}, 90_000);

test('for others than the owner a public page loads nothing from the owner’s network either', async () => {
  const inner = await webSites(() => ({ headers: { 'access-control-allow-origin': '*' }, body: 'secret' }));
  const target = inner.at('1').replace('127.0.0.1', 'router.example');
  const { at } = await webSites((path) =>
    path === '/hop'
      ? { to: target }
      : `<p></p><script>Promise.allSettled(['${target}', '/hop'].map((from) => fetch(from).then((it) => it.text())))
          .then((all) => { document.querySelector('p').textContent = 'Got ' + all.map(({ value }) => value ?? 'nothing') })</script>`,
  );
  const page = at('1');
  let isForOthers = false;
  const { manager } = agentBrowsers({
    rules: { active: () => true, publicOnly: () => isForOthers },
    env: chromiumWith(`--ip-address-space-overrides=${new URL(page).host}=public`),
  });
  await manager.open(mara, { url: 'about:blank' });
  // The person let its pages reach the network once.
  await manager.viewOf('mara')?.context.grantPermissions(['local-network-access']);
  const read = async () => {
    await manager.open(mara, { url: page });
    await expect.poll(async () => (await manager.extract(mara)).text, { timeout: 20_000 }).toContain('Got');
    return (await manager.extract(mara)).text;
  };
  expect(await read()).toBe('Got secret,secret');
  isForOthers = true;
  expect(await read()).toBe('Got nothing,nothing');
}, 90_000);
