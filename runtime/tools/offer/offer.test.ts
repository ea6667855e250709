import { expect, test } from 'vitest';
import { phrases } from '../../../app/ui/runs/tool-step-phrase.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { builtinToolGroups } from '../../start/builtin-tools.ts';
import { addProbe } from '../tools.test-support.ts';
import { offerLearnedTools } from './learned-tools.ts';
import { moreToolsText } from './more-tools-text.ts';
import { toolOffer } from './tool-offer.ts';

test.for([
  ['run a terminal command', 'shell.exec'],
  ['look something up on the internet', 'web.search'],
  ['download a page', 'web.fetch'],
  ['remove an old folder', 'files.delete'],
  ['grep in files', 'files.search'],
  ['save text to a file', 'files.write'],
  ['mcp__ostrel__files__list', 'files.list'],
])('tools.find: %s', async ([query, name]) => {
  const { services, mara } = await testCompany();
  expect((await toolsOf(services, mara)('tools.find', { query })).text).toMatch(
    new RegExp(`^${name} – .*\nArguments: {`),
  );
});

test('a mode keeps its excluded tools out of every way to them', async () => {
  const { services, mara } = await testCompany();
  services.modes.save({
    key: 'reader',
    name: 'Reader',
    description: 'Reads.',
    category: 'chat',
    instructions: 'Read.',
    tools: ['files.*', '!*.write', '!files.search'],
  });
  const call = toolsOf(services, mara, { mode: 'reader' });
  const { names } = toolOffer(services, call.turn, { dynamicTools: true });
  expect(names).toEqual(['files.delete', 'files.list', 'files.read', 'tools.call', 'tools.find']);
  expect((await call('tools.find', { query: 'write' })).text).not.toContain('files.write');
  const args = { path: 'a', content: '' };
  expect((await call('tools.call', { name: 'files.write', args })).text).toMatch(
    /^files.write works in mode general, [^\n]+$/,
  );
  expect((await call('files.read', { path: 'lost.md' })).text).toMatch(
    /files\.list shows a folder, files\.search finds a name\.\nNot among my tools in this turn: files\.search\. /,
  );
});

test('a tool that the agent has used is named in the prompt until it is offered whole', async () => {
  const { services, mara } = await testCompany();
  addProbe(services, { description: 'Pokes (gently) at things, e.g. pies. More.' });
  const call = toolsOf(services, mara);
  const offer = () => toolOffer(services, call.turn, { mcp: true, ownTools: 'asks' });
  const text = () =>
    moreToolsText(services.tools.specsFor(call.turn.agent), offer().names, { id: 'claude', ownSearch: true });
  expect(text()).toContain('\nprobe.run – Pokes at things, e.g. pies\n');
  expect(text()).not.toMatch(/web\.search|patterns\.find/);
  await call('tools.call', { name: 'probe.run' });
  expect(offer().hub).not.toContain('probe.run');
  expect(offerLearnedTools(services, call.turn.agent.id)).toBe(true);
  expect(offer().hub).toContain('probe.run');
  expect(text()).not.toContain('probe.run');
});

test('only a company with another PC is offered the argument `device`', async () => {
  const { services, mara } = await testCompany();
  const { turn } = toolsOf(services, mara);
  const devices = () =>
    toolOffer(services, turn, { dynamicTools: true }).native.filter(
      ({ inputSchema }) => inputSchema.properties?.device,
    );
  expect(devices()).toEqual([]);
  services.pcs.store.upsert(testDevice('laptop'));
  expect(devices().length).toBeGreaterThan(5);
});

test('the tools that the page has a verb for are there by that name', () => {
  const names = builtinToolGroups().map(({ name }) => name);
  const ours = phrases.map(([pattern]) => pattern).filter(({ source }) => source.includes('\\.'));
  expect(ours.filter((pattern) => !names.some((name) => pattern.test(name)))).toEqual([]);
});
