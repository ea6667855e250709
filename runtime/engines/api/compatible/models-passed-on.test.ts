import { expect, test } from 'vitest';
import { apiTurns } from '../api-turn.test-support.ts';
import { DispensableFields } from '../dispensable-fields.ts';
import { modelsPassedOn } from './models-passed-on.ts';

const connection = {
  accountId: 'acc',
  baseUrl: 'http://127.0.0.1:9/v1',
  isOwn: true,
  headers: {},
  clock: { now: () => 0 },
  dispensable: new DispensableFields(),
};
const ask = (answer: () => Response) => modelsPassedOn({ ...connection, fetch: async () => answer() });

test('Ollama itself says which models run elsewhere, and their names only where it can’t', async () => {
  const models = [{ name: 'big:latest', remote_host: 'https://ollama.example' }, { name: 'my-cloud' }];
  const told = await ask(() => Response.json({ models }));
  expect(['big:latest', 'my-cloud'].map(told)).toEqual([true, false]);
  const named = await ask(() => Response.json({}, { status: 404 }));
  expect(['big:latest', 'big:cloud'].map(named)).toEqual([false, true]);
  const silent = ask(() => {
    throw new TypeError('fetch failed');
  });
  await expect(silent).rejects.toThrow('Could not reach');
  const slow = ask(() => {
    throw new DOMException('Too slow', 'TimeoutError');
  });
  await expect(slow).rejects.toThrow('Could not reach');
  await expect(ask(() => Response.json({}, { status: 503 }))).rejects.toThrow('overloaded');
});

test('a server nearby of no known kind is asked too', async () => {
  const { server, engine, account } = await apiTurns('compatible');
  await engine.listModels(account);
  expect(server.traffic.map(({ path }) => path)).toContain('/api/tags');
});
