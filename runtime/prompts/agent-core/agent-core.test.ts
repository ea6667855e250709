import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testServices } from '../../../tests/support/test-services.ts';
import { emitArrived } from '../../storage/arrived.ts';
import { AgentCore } from './agent-core.ts';

async function agentWithFolder(home?: string) {
  const services = await testServices();
  mkdirSync(join(services.paths.workspace, 'shop'));
  const { id } = services.agents.create({
    name: 'Mara',
    instructions: '# How I work\r\nFast. ',
    home,
    createdBy: 'human',
  });
  const folder = join(services.paths.data, 'agents', id);
  const read = (name: string) => readFileSync(join(folder, name), 'utf8');
  return { ...services, id, folder, systemFile: join(folder, 'SYSTEM.md'), read };
}

test('agent.json follows the name and keeps the home', async () => {
  const { agents, id, read, paths } = await agentWithFolder('shop');
  agents.update(id, { name: 'Ben' });
  expect(JSON.parse(read('agent.json'))).toMatchObject({ id, name: 'Ben', home: join(paths.workspace, 'shop') });
  expect(() => agents.create({ home: '~/shop', createdBy: 'human' })).toThrow('are not expanded');
  expect(() => agents.create({ home: 'gone', createdBy: 'human' })).toThrow(
    'home: this folder does not exist on this PC.',
  );
});

test('a new name from another PC leaves agent.json to what comes from there, whose home may be new, too', async () => {
  const { agents, id, read, bus } = await agentWithFolder('shop');
  const before = read('agent.json');
  emitArrived({ bus }, 'agent.upserted', { ...agents.require(id), name: 'Ben' });
  expect(read('agent.json')).toBe(before);
});

test('an edit by hand counts; an unusable file leaves the last text in use and is kept at the next save', async () => {
  const { agents, id, systemFile, read } = await agentWithFolder();
  writeFileSync(systemFile, 'By hand.\n');
  expect(agents.instructions(id).forOwnerAlone()).toBe('By hand.');

  writeFileSync(systemFile, 'x'.repeat(60_001));
  expect(agents.instructions(id).forOwnerAlone()).toBe('By hand.');
  agents.update(id, { instructions: 'Saved.' });
  expect([read('SYSTEM.md'), read('SYSTEM.rejected.md').length]).toEqual(['Saved.\n', 60_001]);
});

test('what an agent keeps from others leaves both of its texts whole, however long they are', async () => {
  const { agents, id } = await agentWithFolder();
  const [said, secret] = ['I sell tours. '.repeat(4000), 'Dana owes Paul.'];
  agents.update(id, { instructions: said });
  agents.update(id, { instructions: said + secret }, 'agent');
  const texts = agents.instructions(id);
  expect([texts.forOwnerAlone(), texts.others]).toEqual([said + secret, said.trimEnd()]);
  expect(JSON.stringify({ ...texts, texts })).not.toContain(secret);
});

test.each([
  ['emptied', ''],
  ['left with blank lines', '\n\n'],
  ['half written by a power cut', '# How\0\0\0\0'],
])(
  'instructions outlive a file that was %s, also over a restart, until they are cleared in the app',
  async (_, left) => {
    const services = await agentWithFolder();
    const { agents, id, systemFile, read } = services;
    const restart = () => new AgentCore(services);
    writeFileSync(systemFile, left);
    expect([agents.instructions(id).forOwnerAlone(), restart().texts(id).forOwnerAlone()]).toEqual(
      Array(2).fill('# How I work\nFast.'),
    );
    expect([restart().inUse(id), read('SYSTEM.md')]).toEqual([false, left]);

    agents.update(id, { instructions: '' });
    expect([agents.instructions(id).forOwnerAlone(), restart().texts(id).forOwnerAlone(), restart().inUse(id)]).toEqual(
      ['', '', true],
    );
  },
);

test('a new agent has its instructions with the next start when a kill or a full disk kept them from its folder', async () => {
  const services = await testServices();
  const { agents, agentCore, paths } = services;
  agentCore.stop();
  const textAfterStart = (agentId: string) => {
    const core = new AgentCore(services);
    core.start();
    core.stop();
    return core.texts(agentId).forOwnerAlone();
  };
  const cutOff = vi.spyOn(agentCore, 'created').mockReturnValue();
  const { id } = agents.create({ name: 'Mara', instructions: 'Fast.', createdBy: 'human' });
  cutOff.mockRestore();
  expect(textAfterStart(id)).toContain('Fast.');

  rmSync(join(paths.data, 'agents', id, 'SYSTEM.md'));
  expect(textAfterStart(id)).toBe('');
});

test('a file that is removed while the app runs comes back', async () => {
  const { systemFile, read } = await agentWithFolder();
  const textNow = () => {
    try {
      return read('SYSTEM.md');
    } catch {
      return undefined;
    }
  };
  rmSync(systemFile);
  await expect.poll(textNow, { timeout: 20_000 }).toBe('# How I work\nFast.\n');
});

test('instructions that went while the app was closed are missing, and those that have yet to come from another PC are not', async () => {
  const services = await agentWithFolder();
  const { id, systemFile } = services;
  services.agentCore.stop();
  rmSync(systemFile);
  // To this one the folder is new: only its agent.json has come.
  const running = new AgentCore(services);
  running.texts(id);
  expect(running.notice(id)).toBeUndefined();
  const started = new AgentCore(services);
  onTestFinished(() => started.stop());
  started.start();
  expect(started.notice(id)).toMatchObject({ problem: 'missing' });
});

test('when the instructions cannot be written, the rest of the edit is undone and not announced', async () => {
  const { agents, bus, id, folder } = await agentWithFolder();
  rmSync(folder, { recursive: true });
  writeFileSync(folder, 'in the way');
  const heard: unknown[] = [];
  bus.on('agent.upserted', (agent) => heard.push(agent));
  expect(() => agents.update(id, { name: 'Ben', instructions: 'New.' })).toThrow('The instructions could not be saved');
  expect([agents.get(id)!.name, agents.instructions(id).forOwnerAlone(), heard]).toEqual([
    'Mara',
    '# How I work\nFast.',
    [],
  ]);
});

test('an id that would lead out of the folder has no instructions', async () => {
  const { agentCore } = await testServices();
  expect(agentCore.texts('../settings').forOwnerAlone()).toBe('');
  expect(() => agentCore.write('a..b', 'x')).toThrow('This agent has no agent folder, so it cannot have instructions.');
});
