import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { processAlive } from '../../../machine/processes/process-alive.ts';
import { thisSystem } from '../../../machine/processes/process-system.ts';
import { listProcesses, withDescendants } from '../../../machine/processes/process-tree.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { freeProfile } from './free-profile.ts';
import { findChromium, startChromium } from './start-chromium.ts';

test('a secret that the browser once saved for the window is gone, and it offers to save none', async () => {
  const profile = tempFolder();
  const folder = join(profile, 'Default');
  mkdirSync(folder);
  writeFileSync(join(folder, 'Preferences'), '{"credentials_enable_service":true,"zoom":1}');
  const saved = ['Login Data', 'Login Data-journal', 'Web Data'];
  for (const file of saved) writeFileSync(join(folder, file), 'the PIN is 4711');

  const env = { PATH: '/usr/bin:/bin', HOME: profile, LANG: 'C.UTF-8' };
  const browser = startChromium({ program: findChromium(env) ?? '', profile, env, args: ['--headless=new'] });
  onTestFinished(() => browser.close());
  await browser.call('Target.createTarget', { url: 'about:blank' });
  await browser.close();

  const left = readdirSync(folder).filter((name) => saved.includes(name));
  for (const file of left) expect(readFileSync(join(folder, file), 'latin1')).not.toContain('4711');
  expect(JSON.parse(readFileSync(join(folder, 'Preferences'), 'utf8'))).toMatchObject({
    credentials_enable_service: false,
    profile: { password_manager_enabled: false },
    autofill: { profile_enabled: false, credit_card_enabled: false },
  });
});

test('a browser that an earlier start has left standing still is ended, and another one has the profile', async () => {
  const profile = tempFolder();
  const env = { PATH: '/usr/bin:/bin', HOME: profile, LANG: 'C.UTF-8' };
  const start = () => {
    const browser = startChromium({ program: findChromium(env) ?? '', profile, env, args: ['--headless=new'] });
    onTestFinished(() => browser.close());
    return browser;
  };
  const left = start();
  await left.call('Target.createTarget', { url: 'about:blank' });
  const family = withDescendants(await listProcesses(thisSystem), [left.pid ?? 0]);
  process.kill(left.pid ?? 0, 'SIGSTOP');
  await freeProfile(profile);
  await left.ended;
  await expect.poll(() => [...family].filter(processAlive)).toEqual([]);
  expect(await start().call('Target.createTarget', { url: 'about:blank' })).toMatchObject({});
});
