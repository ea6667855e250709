import { join } from 'node:path';
import { expect, test } from 'vitest';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { fromMyMemorySection, promoteHints } from '../../memory/companion/hints.ts';
import { rememberingCompany } from '../../memory/memory.test-support.ts';
import { keepThoughts, newestThoughts } from '../../memory/thoughts.ts';
import { pinnedSection } from '../../org/agent-texts/sections/pinned-section.ts';
import { notePath } from '../../storage/memory-paths.ts';
import { anAccount } from '../accounts/account.test-support.ts';

const text = 'The person moves to Zanzibar.';

/** The agent is told something while its model is at home, and later works on one elsewhere. */
async function movedAway() {
  const company = await rememberingCompany();
  const { services, mara, zone } = company;
  services.accounts.save(anAccount({ id: 'home', provider: 'ollama', auth: 'local', baseUrl: 'http://127.0.0.1:9' }));
  services.accounts.save(anAccount({ id: 'cloud', provider: 'openai', auth: 'api_key' }));
  const work = (pin?: string) => {
    services.agents.update(mara, { modelPolicy: { pin } });
    const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message' });
    return toolsOf(services, mara, { runId });
  };
  const ways = (call: ReturnType<typeof toolsOf>, id: string): Record<string, () => unknown> => {
    const { runId } = call.turn;
    const path = notePath(id);
    const version = services.knowledge.get(id)!.recordedAt;
    promoteHints(services, mara, 'main', [{ id, line: text, open: '', version }]);
    return {
      find: async () => (await call('knowledge.find', { query: 'home town' })).text,
      open: async () => (await call('knowledge.open', { id: `note:${id}` })).text,
      read: async () => (await call('memory.read', { path })).text,
      file: async () => (await call('files.read', { path: join(services.paths.data, 'memory', path) })).text,
      files: async () =>
        (await call('files.search', { query: 'moves to', content: true, path: join(services.paths.data, 'memory') }))
          .text,
      vectors: async () => (await call('vector.search', { query: 'home town', in: ['memory'] })).text,
      browse: async () => (await call('memory.browse', { folder: 'company/at-home/pinned' })).text,
      pinned: () => pinnedSection(services, { agent: services.agents.require(mara), runId }, zone),
      hint: () => fromMyMemorySection(services, mara, 'main', runId),
      thoughts: () => newestThoughts(services, mara),
    };
  };
  return { ...company, work, ways };
}

test('a note of what was told at home is for models at home, however an agent comes by it', async () => {
  const { services, mara, work, ways } = await movedAway();
  const home = work('ollama:llama');
  const note = { folder: 'company', title: 'Home town', description: 'Where they live: Zanzibar', text, pinned: true };
  expect((await home('memory.write', note)).isError).toBe(false);
  keepThoughts(services, services.agents.require(mara), text);
  const id = 'company:at-home:pinned:home-town.md';
  const told = async (call: ReturnType<typeof toolsOf>) => {
    const known: string[] = [];
    for (const [way, ask] of Object.entries(ways(call, id))) if (/zanzibar/i.test(String(await ask()))) known.push(way);
    return known;
  };
  expect(await told(home)).toEqual(Object.keys(ways(home, id)));
  expect(await told(work())).toEqual([]);
});

test('what is told at home never joins a note that all agents read, nor the other way round', async () => {
  const { services, work } = await movedAway();
  const note = { title: 'Address', description: 'Where they live' };
  const open = 'company/address.md';
  await work()('memory.write', { ...note, folder: 'company', text: 'They live in Rome.' });
  await work('ollama:llama')('memory.write', { ...note, path: open, text });
  const apart = 'company/at-home/address.md';
  await work()('memory.write', { ...note, path: apart, text: 'They live in Oslo.' });
  const textOf = (path: string) => services.knowledge.memoryRead(path)?.text;
  expect([textOf(open), textOf(apart)]).toEqual(['They live in Oslo.', text]);
});
