import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { dataEntries } from '../runtime/storage/data-entries.ts';
import { crashAndRestart, launchRuntime } from './support/runtime.ts';
import type { RuntimeProcess } from './support/runtime-process.ts';
import { tempFolder } from './support/temp-folder.ts';

/** As editors save: into the file itself, or into another that is renamed over it. */
function save(file: string, text: string | Buffer, how: 'in place' | 'by rename' = 'in place') {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(how === 'in place' ? file : `${file}~`, text);
  if (how === 'by rename') renameSync(`${file}~`, file);
}

const notUtf8 = Buffer.from('Grüße', 'latin1');
const textOf = (file: string) => (existsSync(file) ? readFileSync(file, 'latin1') : undefined);

async function companyWithIda() {
  const runtime = await launchRuntime();
  const { id: agentId } = await runtime.call('agents.create', {
    name: 'Ida',
    instructions: '# How I work\nFirst.',
  });
  const page = await runtime.connect();
  await page.subscribe('system');
  return {
    runtime,
    page,
    agentId,
    inData: (path: string) => join(runtime.data, path),
    own: (path: string) => join(runtime.data, 'agents', agentId, path),
    /** Changes are delivered in their order, so once this one is heard, all earlier ones have been. */
    async settled() {
      const css = `/* ${page.heard('theme.updated').length} */`;
      save(join(runtime.data, 'theme.css'), css);
      await expect.poll(() => page.heard('theme.updated')).toContainEqual({ css });
    },
  };
}

async function whatStands(runtime: RuntimeProcess, agentId: string) {
  const { human, home, notice } = await runtime.call('agents.core', { agentId });
  const { text } = await runtime.call('agents.instructions', { id: agentId });
  const [, ours] = await runtime.call('texts.company');
  return { system: text, human, home: home?.path, ours: ours?.text, problem: notice?.problem };
}

test('edits are taken while the app runs, however they are saved, and while it is stopped', async () => {
  const { runtime, page, agentId, own, inData, settled } = await companyWithIda();
  const editAll = (word: string, how?: 'by rename') => {
    const home = tempFolder();
    save(own('SYSTEM.md'), `\uFEFFI work ${word}.\r\n`, how);
    save(own('HUMAN.md'), `Work ${word}.`, how);
    save(own('agent.json'), JSON.stringify({ home }), how);
    save(inData('prompts/company-how.md'), `<!-- ours -->We work ${word}.`, how);
    return { system: `I work ${word}.`, human: `Work ${word}.`, home, ours: `We work ${word}.` };
  };
  for (const [word, how] of [['fast'], ['well', 'by rename'], ['hard']] as const) {
    await settled();
    const heard = page.heard('agentCore.changed').length;
    const edited = editAll(word, how);
    await expect.poll(() => page.heard('agentCore.changed').length).toBe(heard + 3);
    await expect.poll(() => whatStands(runtime, agentId)).toEqual(edited);
  }
  await runtime.stop();
  const edited = editAll('late');
  expect(await whatStands(await launchRuntime({ data: runtime.data }), agentId)).toEqual(edited);
});

test('an edit that cannot be used is refused, said so, and kept beside what replaces it', async () => {
  const { runtime, agentId, own, inData } = await companyWithIda();
  await runtime.call('texts.setCompany', { id: 'company-how', text: 'Ours.' });
  const files = [own('SYSTEM.md'), own('HUMAN.md'), own('agent.json'), inData('prompts/company-how.md')];
  for (const file of files) save(file, notUtf8, 'by rename');
  await expect
    .poll(() => textOf(inData('STATUS.md')))
    .toMatch(/prompts\/company-how\.md: not UTF-8 text.+agent folder notice/s);
  await runtime.call('agents.update', { id: agentId, patch: { name: 'Ada' } });
  const refused = { system: '# How I work\nFirst.', human: '', problem: 'not-text' };
  expect(await whatStands(runtime, agentId)).toEqual({ ...refused, ours: 'Ours.' });

  const again = await crashAndRestart(runtime);
  expect(await whatStands(again, agentId)).toEqual({ ...refused, ours: '' });
  expect(files.map(textOf)).toEqual(files.map(() => 'Grüße'));

  const home = tempFolder();
  await again.call('agents.setText', { agentId, id: 'system', text: 'a' });
  await again.call('agents.setHuman', { agentId, text: 'b' });
  await again.call('agents.setHome', { agentId, home });
  await again.call('texts.setCompany', { id: 'company-how', text: 'c' });
  expect(await whatStands(again, agentId)).toEqual({
    system: '# How I work\nFirst.\n\n## My role\n\na',
    human: 'b',
    home,
    ours: 'c',
  });
  expect(files.map((file) => textOf(file.replace(/\.\w+$/, '.rejected$&')))).toEqual(files.map(() => 'Grüße'));
});

test("the app's own writes, and files that it does not read, come back as no edit", async () => {
  const { runtime, page, agentId, own, settled } = await companyWithIda();
  await runtime.call('agents.create', { name: 'Ben', home: tempFolder() });
  await runtime.call('agents.update', { id: agentId, patch: { name: 'Ada' } });
  save(own('last-run.md'), 'Scribbled.');
  await settled();
  expect(page.heard('agentCore.changed')).toEqual([]);

  await runtime.call('agents.setText', { agentId, id: 'system', text: 'a' });
  await runtime.call('agents.setHuman', { agentId, text: 'b' });
  await runtime.call('agents.setHome', { agentId, home: tempFolder() });
  await settled();
  expect(page.heard('agentCore.changed')).toHaveLength(3);
});

test('the deleted folder of a working agent comes back; that of one who has left does not', async () => {
  const { runtime, agentId, own, settled } = await companyWithIda();
  const home = tempFolder();
  await runtime.call('agents.setHome', { agentId, home });
  await settled();
  rmSync(own(''), { recursive: true });
  await expect.poll(() => textOf(own('SYSTEM.md'))).toBe('# How I work\nFirst.\n');
  expect((await whatStands(runtime, agentId)).home).toBe(home);

  await runtime.call('agents.archive', { id: agentId });
  rmSync(own(''), { recursive: true });
  await settled();
  expect(await whatStands(runtime, agentId)).toEqual({ system: '', human: '', ours: '' });
  await crashAndRestart(runtime);
  expect(existsSync(own(''))).toBe(false);
});

test('README.md names every entry that is there, and its way to control the app works', async () => {
  const { runtime, inData } = await companyWithIda();
  await expect.poll(() => textOf(inData('agents/README.md'))).toContain('| Ida |');
  await expect.poll(() => existsSync(inData('STATUS.md'))).toBe(true);
  const readme = readFileSync(inData('README.md'), 'utf8');
  // `.home` is the test's empty machine.
  const entries = readdirSync(runtime.data).filter((name) => !name.endsWith('.tmp') && name !== '.home');
  const isNamed = (name: string) => [`\`${name}\``, `\`${name}/\``, inData(name)].some((form) => readme.includes(form));
  expect([...entries, ...Object.values(dataEntries)].filter((name) => !isNamed(name))).toEqual([]);

  const { port, token } = JSON.parse(readFileSync(inData('runtime.json'), 'utf8'));
  const answer = await fetch(`http://127.0.0.1:${port}/rpc`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}` },
    body: '{"id":1,"method":"rpc.methods","params":{"match":"pages"}}',
  });
  expect(await answer.text()).toContain('pages.read');
});
