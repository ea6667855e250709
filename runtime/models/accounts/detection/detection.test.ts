import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testModelServer } from '../../../../tests/support/test-model-server.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import type { Environment } from '../../../outside/addresses.ts';
import { anAccount } from '../account.test-support.ts';
import { AccountsService } from '../accounts-service.ts';
import { otherCompanyOffers } from './found-logins.ts';
import { loginKey } from './login-keys.ts';

/** The accounts of a PC that has only these programs, each a shell script. */
async function pcWith(programs: Record<string, string>, env: Environment = {}): Promise<AccountsService> {
  const bin = tempFolder();
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(bin, name), `#!/bin/sh\n${script}`, { mode: 0o755 });
  }
  const services = await testServices({}, { PATH: bin, ...env });
  await services.accounts.dispose();
  services.accounts = new AccountsService(services, false);
  onTestFinished(() => services.accounts.dispose());
  return services.accounts;
}

const claude = `[ $1 = auth ] && echo '{"loggedIn":true,"authMethod":"claude.ai"}' || echo "2.1.7$OPENAI_API_KEY (Claude Code)"`;

test('a scan reads the CLIs without showing them a key, and offers a signed-in one', async () => {
  const tailscale = `echo '{"BackendState":"Running","Self":{"DNSName":"pc.ts.test."}}'`;
  const codex = 'echo "Not logged in" >&2; exit 1';
  const accounts = await pcWith({ claude, codex, tailscale }, { OPENAI_API_KEY: 'sk-secret', FAL_KEY: ' ' });
  const report = await accounts.detect();
  expect(report.clis.slice(0, 3)).toMatchObject([
    { provider: 'claude', loggedIn: true, version: '2.1.7' },
    { provider: 'codex', loggedIn: false },
    { provider: 'antigravity' },
  ]);
  expect(report).toMatchObject({
    tailscale: { running: true, dnsName: 'pc.ts.test' },
    envKeys: ['OPENAI_API_KEY'],
    found: [{ key: 'claude:default', where: 'this-pc' }],
  });
});

test('a declined login is offered no more until it is added again', async () => {
  const accounts = await pcWith({ claude });
  await accounts.found.declineFound('claude:default');
  expect(await accounts.detect()).toMatchObject({
    found: [],
    clis: expect.arrayContaining([expect.objectContaining({ dismissed: true })]),
  });
  await expect(accounts.found.useFound('claude:default')).rejects.toThrow('That sign-in is not offered any more.');

  const { id, state } = await accounts.add({ provider: 'claude', detected: true });
  expect(state).toBe('ok');
  expect((await accounts.found.useFound('claude:default')).id).toBe(id);
});

test('a local server becomes an account by itself, and stays away once removed', async () => {
  const { origin, baseUrl } = await testModelServer({ keys: [], models: ['llama', 'tamsel-ctx/llama'] });
  const accounts = await pcWith({}, { TAMSEL_OLLAMA: origin, TAMSEL_VLLM: origin });
  await expect
    .poll(async () => (await accounts.detect(true)).localServers[0])
    .toEqual({ provider: 'ollama', baseUrl, models: ['llama'] });
  const [found] = accounts.list();
  expect(found).toMatchObject({ provider: 'ollama', auth: 'local', state: 'ok', detected: true });

  await accounts.remove(found?.id ?? '');
  await expect
    .poll(async () => (await accounts.detect(true)).localServers)
    .toMatchObject([{ provider: 'ollama', dismissed: true }]);
  expect(accounts.list().filter(({ provider }) => provider === 'ollama')).toEqual([]);
});

test("other companies' logins make one offer for each address and owner", () => {
  const login = (id: string, email: string, who?: string, signedIn?: boolean) =>
    ({ provider: 'claude', id, home: `/logins/claude/${id}`, email, who, signedIn }) as const;
  const shared = [
    login('a', 'sam@x.test', 'one'),
    login('removed', 'Sam@x.test'),
    login('b', 'sam@x.test', 'two'),
    login('declined', 'kim@x.test', 'one'),
    login('out', 'out@x.test', 'one', false),
    login('ours', 'own@x.test'),
  ];
  const accounts = [anAccount({ provider: 'claude', email: 'OWN@x.test' })];
  const offers = otherCompanyOffers(shared, {
    accounts,
    dismissed: ['claude:removed', loginKey('claude', 'kim@x.test')],
  });
  expect(offers.map(({ key, declined }) => [key, declined])).toEqual([
    ['claude:removed', true],
    ['claude:b', undefined],
    ['claude:declined', true],
  ]);
});
