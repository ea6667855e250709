import { expect, test } from 'vitest';
import { providerOfWire, testModelServer } from '../../tests/support/test-model-server.ts';
import { testServices } from '../../tests/support/test-services.ts';
import { textResult } from '../tools/tool-result.ts';
import { engineIds } from './contract/engine.ts';

const password = 'correct-horse-battery-staple';

test.each(Object.values(providerOfWire))(
  '%s takes its key from the vault, and sends no other secret',
  async (provider) => {
    const [{ accounts, secrets, engines }, server] = [await testServices(), await testModelServer()];
    const key = await secrets.save({ label: 'Key', kind: 'api_key', value: server.key });
    await secrets.save({ label: 'Bank', kind: 'password', value: password });
    const account = accounts.save(
      accounts.blank(provider, { auth: 'api_key', secretId: key.id, baseUrl: server.baseUrl }),
    );
    const engine = engines.get(provider);
    server.reply({ tool: 'look' }, 'Done.');
    const result = await engine.run({
      runId: 'run',
      agentId: 'ben',
      account,
      model: 'fake-model',
      effort: 'none',
      system: { stable: password, volatile: password },
      tools: [{ name: 'look', description: 'Looks.', inputSchema: {} }],
      input: [{ type: 'text', text: password }],
      async callTool() {
        await engine.steer?.('run', `Steered: ${password}`);
        return textResult(password);
      },
      cwd: '.',
      onEvent() {},
      signal: new AbortController().signal,
    });
    expect(result).toMatchObject({ stop: 'done', text: 'Done.' });
    expect(server.requests[1]?.news).toContain('Steered: ');
    expect(server.requests[1]?.raw).not.toContain(password);
  },
);

test('every engine is there, and building one starts no program', async () => {
  const { engines, supervisor } = await testServices();
  expect(engines.all().map(({ id }) => id)).toEqual(engineIds);
  expect(supervisor.leases()).toEqual([]);
});
