import { existsSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startAcpSignIn } from '../../../runtime/engines/acp/acp-sign-in.ts';
import { anAccount } from '../../../runtime/models/accounts/account.test-support.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { testModelServer } from '../../support/test-model-server.ts';
import { testServices } from '../../support/test-services.ts';
import { patiently } from '../engines/talk-to-peer.ts';
import { geminiPeer } from './gemini-peer.ts';

test('without the Google login that it once had, it opens the browser only for a sign-in that the person starts', async () => {
  const [home, bin] = [tempFolder(), tempFolder()];
  const opened = join(home, 'opened');
  symlinkSync(process.execPath, join(bin, 'node'));
  writeFileSync(join(bin, 'xdg-open'), `#!/bin/sh\necho "$1" > '${opened}'\n`, { mode: 0o755 });
  const env = { HOME: home, PATH: `${bin}:/usr/bin:/bin`, DISPLAY: ':99' };
  const services = await testServices({}, { ...env, ...geminiPeer.setUp({ home, bin }, await testModelServer()) });
  geminiPeer.forgetLogin?.(home);
  const engine = services.engines.get('acp');
  const account = anAccount({ provider: 'gemini-cli', auth: 'cli' });

  expect(await engine.checkAccount(account)).toEqual({ state: 'needs_login', message: 'Sign in to Gemini CLI.' });
  expect(existsSync(opened)).toBe(false);

  await startAcpSignIn(engine, account);
  await expect.poll(() => readFileSync(opened, 'utf8'), patiently).toContain('https://accounts.google.com/');
});
