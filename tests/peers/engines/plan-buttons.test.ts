import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { ModelServer } from '../../../fakes/model-server/model-server.ts';
import { openPage } from '../../page/browser.ts';
import { button } from '../../page/models-page.ts';
import { launchRuntime } from '../../support/runtime.ts';
import { acpAgentScript } from '../../support/stand-in-programs.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { testModelServer } from '../../support/test-model-server.ts';
import { claudePeer } from '../claude/claude-peer.ts';
import { codexPeer } from '../codex/codex-peer.ts';
import { peerEnvironment } from './connect-peer.ts';
import { killAll, processesIn } from './processes-in.ts';
import { patiently } from './talk-to-peer.ts';

/** A machine with the programs and no login. Only the sign-in itself is played: the real programs judge its outcome. */
function signedOutMachine(data: string, model: ModelServer): Record<string, string> {
  const env = peerEnvironment({ ...claudePeer, setUp: () => ({}) }, data, model);
  const signedIn = { home: join(data, '.elsewhere'), bin: join(data, '.elsewhere/bin') };
  mkdirSync(signedIn.bin, { recursive: true });
  codexPeer.setUp(signedIn, model);
  const { CLAUDE_CODE_OAUTH_TOKEN: token, ...claudeEnv } = claudePeer.setUp(signedIn, model);
  const programs = {
    codex: `[ "$*" = login ] && exec cp '${signedIn.home}/.codex/auth.json' "$CODEX_HOME"
exec '${signedIn.bin}/codex' "$@"`,
    claude: `[ "$1 $2" = 'auth login' ] && exec touch "$CLAUDE_CONFIG_DIR/signed-in"
[ -f "$CLAUDE_CONFIG_DIR/signed-in" ] && export CLAUDE_CODE_OAUTH_TOKEN=${token}
HTTPS_PROXY=http://127.0.0.1:1 exec '${signedIn.bin}/claude' "$@"`,
    agy: acpAgentScript,
  };
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(data, '.home/bin', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  return { ...env, ...claudeEnv };
}

test('a click signs a plan in, in the first run and in the settings', async () => {
  const data = tempFolder();
  onTestFinished(() => killAll(processesIn(data)));
  const runtime = await launchRuntime({ data, fake: false, env: signedOutMachine(data, await testModelServer()) });
  const page = await openPage(runtime);
  page.setDefaultTimeout(patiently.timeout);
  async function signIn(brand: string): Promise<void> {
    await button(page, `${brand} plan`).click();
    await page.getByText(`${brand} account signed in`).waitFor();
  }

  await page.getByRole('button', { name: /^Set up my team/ }).click();
  await signIn('ChatGPT');
  await expect.poll(() => button(page, 'Continue').isEnabled(), patiently).toBe(true);

  await runtime.call('settings.update', { onboarding: { step: 'done' } });
  await page.evaluate(() => (location.hash = '#/settings/models'));
  await signIn('Claude');
  await signIn('Google');
  const states = (await runtime.call('accounts.list')).map(({ provider, state }) => `${provider} ${state}`);
  expect(states.sort()).toEqual(['antigravity ok', 'claude ok', 'codex ok']);
});
