import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { CallerScope } from '../../../common/rpc.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { agentTextEntries } from './agent-text-entries.ts';

async function editing() {
  const { services, mara, ben } = await testCompany();
  const setText = (id: string, text: string | null, scope?: CallerScope) =>
    callMethod(services, 'agents.setText', { agentId: ben, id, text }, scope);
  return { services, mara, ben, setText };
}

test('a home is set and cleared, and only this PC is told paths', async () => {
  const { services, ben: agentId } = await editing();
  const { workspace } = services.paths;
  const setHome = (home: string | null) => callMethod(services, 'agents.setHome', { agentId, home });
  expect(await setHome('.')).toEqual({ home: { path: workspace, inWorkspace: true } });
  await callMethod(services, 'agents.setHuman', { agentId, text: ' Be\r\nkind. ' });
  expect(await callMethod(services, 'agents.core', { agentId }, callers.phone)).toEqual({
    agentId,
    home: { path: '', inWorkspace: true },
    inUse: true,
    human: 'Be\nkind.',
    mainSkills: [],
  });
  await expect(callMethod(services, 'agents.setHome', { agentId } as never)).rejects.toThrow('or null to clear it');
  services.agents.archive(agentId);
  await expect(setHome('.')).rejects.toThrow('Restore this agent first.');
  expect(await setHome('')).toEqual({});
});

test("a company's copy edited by hand shows at once, before the watcher tells of it", async () => {
  const { services } = await editing();
  const { file } = await callMethod(services, 'texts.setCompany', { id: 'language', text: 'Only Danish.' });
  writeFileSync(file!, 'Only Norwegian, by hand.');
  const texts = await callMethod(services, 'texts.company');
  expect(texts.map(({ text }) => text)).toContain('Only Norwegian, by hand.');
});

test("the company's copy goes when it says what the standard says", async () => {
  const { services } = await editing();
  const set = (text: string | null) => callMethod(services, 'texts.setCompany', { id: 'language', text });
  const own = await set('Only Danish.\r\n');
  expect(own).toMatchObject({ level: 'company', text: 'Only Danish.', from: 'app' });
  expect(await callMethod(services, 'texts.company')).toContainEqual(own);
  expect([(await set(own.standard)).level, existsSync(own.file!)]).toEqual(['standard', false]);
  await expect(callMethod(services, 'texts.setCompany', { id: 'router', text: 'x' })).rejects.toThrow(
    'Settings › Security',
  );
});

test('"how" and "system" are two halves of SYSTEM.md, and editing one never costs the other', async () => {
  const { services, ben, setText } = await editing();
  await setText('system', 'I keep the books.');
  const how = await setText('how', 'Fast.');
  expect(how).toMatchObject({ level: 'agent', text: '# How I work\nFast.' });
  expect(how.standard).toMatch(/^# How I work.+\{\{user_name\}\}/s);
  expect(how.standard).not.toMatch(/\{\{#|I lead|## My role/);
  await setText('system', 'I sell.');
  expect(services.agents.instructions(ben).forOwnerAlone()).toBe('# How I work\nFast.\n\n## My role\n\nI sell.');
  expect((await setText('how', how.standard)).level).toBe('standard');
  expect(services.agents.instructions(ben).forOwnerAlone()).toBe('## My role\n\nI sell.');
});

test('a save keeps what others wrote meanwhile, and is refused where they wrote in the same lines', async () => {
  const { services, ben } = await editing();
  const methods = {
    system: (given: { text: string; over?: string }) =>
      callMethod(services, 'agents.setText', { agentId: ben, id: 'system', ...given }),
    language: (given: { text: string; over?: string }) =>
      callMethod(services, 'texts.setCompany', { id: 'language', ...given }),
  };
  for (const save of Object.values(methods)) {
    const over = 'I sell cups.\nBlue ones.\nTo Ann.';
    await save({ text: over });
    await save({ text: 'I sell cups.\nBlue ones.\nTo Ann and Ben.' });
    const { text } = await save({ text: 'I sell pots.\nBlue ones.\nTo Ann.', over });
    expect(text).toBe('I sell pots.\nBlue ones.\nTo Ann and Ben.');
    await expect(save({ text: 'I sell cups.\nBlue ones.\nTo nobody.', over })).rejects.toThrow('The same lines');
    expect((await save({ text: 'Mine alone.', over: text })).text).toBe('Mine alone.');
  }
});

test("an agent's other texts are saved in its folder", async () => {
  const { services, ben, setText } = await editing();
  const files = {
    language: 'prompts/language.md',
    'security/trust/money': 'security/trust/money.md',
    human: 'HUMAN.md',
  };
  for (const [id, path] of Object.entries(files)) {
    const file = join(services.agentCore.folder(ben), path);
    expect(await setText(id, 'Mine.')).toMatchObject({ id, level: 'agent', text: 'Mine.', file });
    const cleared = await setText(id, null);
    expect(cleared.text).toBe(cleared.standard);
  }
  expect(agentTextEntries(services, services.agents.require(ben))).toHaveLength(14);
  await expect(setText('security/trust/../x', 'x')).rejects.toThrow('No Trust AI agreement is named ../x.');
  await expect(setText('identity', 'x')).rejects.toThrow("An agent's own texts are");
});

test("in Secure mode an agent changes its own texts, but neither a colleague's nor an agreement", async () => {
  const { services, mara, ben, setText } = await editing();
  services.settings.update({ security: { mode: 'secure' } });
  expect((await setText('system', 'Mine.', callers.agent(ben))).text).toBe('Mine.');
  const givesUp = { signal: AbortSignal.abort() };
  const hers = { agentId: ben, id: 'system', text: 'Hers.' };
  await expect(callMethod(services, 'agents.setText', hers, callers.agent(mara), givesUp)).rejects.toThrow();
  await expect(setText('security/trust/money', 'Any.', callers.agent(ben))).rejects.toThrow('needs Trust AI mode');
  expect(agentTextEntries(services, services.agents.require(ben)).map(({ text }) => text)[1]).toBe('Mine.');
});
