import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { keyringTexts } from '../../common/desktop/keyring-texts.ts';
import { launchRuntime } from '../support/runtime.ts';
import { playDesktop } from './played-desktop.ts';

test('the desktop app opens a company that ran without it, with its secrets, and takes their key in', async () => {
  const headless = await launchRuntime();
  const { id } = await headless.call('secrets.save', { label: 'Door', kind: 'password', value: 'open-sesame-1' });
  const { deviceId } = await headless.call('system.info');
  await headless.stop();
  const key = join(headless.data, 'runtime.key');

  let problem: string | undefined = keyringTexts.none;
  const desktop = playDesktop({ data: headless.data, keyringProblem: () => problem });
  const company = async () => {
    const window = await desktop.window();
    const [info, secrets] = [await window.call('system.info'), await window.call('secrets.list')];
    const readable = secrets.find((secret) => secret.id === id)?.unreadable !== true;
    return { deviceId: info.deviceId, notice: info.notice?.text, readable, keyInFolder: existsSync(key) };
  };
  const told = ['Updated to 1.0.0', 'This PC has no keyring'].map((text) => expect.stringContaining(text));
  for (const notice of [...told, undefined]) {
    expect(await company()).toEqual({ deviceId, notice, readable: true, keyInFolder: true });
    await desktop.host.restart();
  }

  problem = undefined;
  for (const _ of ['takes the key in', 'opens by it']) {
    await desktop.host.restart();
    expect(await company()).toEqual({ deviceId, notice: undefined, readable: true, keyInFolder: false });
  }
});
