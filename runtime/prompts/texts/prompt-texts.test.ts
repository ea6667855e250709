import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { currentManifestText, manifestFile } from '../../../scripts/text-manifest.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { PromptName } from './prompt-names.ts';
import { promptNames } from './prompt-names.ts';

test("an agent's copy goes before the company's, and that before the standard", async () => {
  const { services, mara } = await testCompany();
  const { prompts } = services;
  const levels = (name: PromptName) => [prompts.resolve(name, { agentId: mara }).level, prompts.resolve(name).level];
  for (const name of ['language', 'onboarding'] as const) {
    prompts.saveCopy(name, '<!-- only a note -->', mara);
    expect(levels(name)).toEqual(['standard', 'standard']);
    prompts.saveCopy(name, 'Ours.');
    prompts.saveCopy(name, 'Mine.', mara);
  }
  expect([levels('language'), levels('onboarding')]).toEqual([
    ['agent', 'company'],
    ['company', 'company'],
  ]);
  expect(prompts.text('language', { agentId: '../prompts', variant: 'english' })).toBe('Ours.');
  expect(prompts.standardText('language', 'english')).not.toBe(prompts.standardText('language'));
  expect(prompts.standardText('skills', 'english')).toBe(prompts.standardText('skills'));
});

test('the manifest lists every shipped text as it is (`npm run texts` updates it)', () => {
  expect(readFileSync(manifestFile, 'utf8')).toBe(currentManifestText());
});

test.each(promptNames)('the shipped text %s leaves no tag behind, whichever values are given', async (name) => {
  const { prompts } = await testServices();
  const names = [...prompts.text(name).matchAll(/\{\{[#^]?([a-z_]+)\}\}/g)].map(([, value]) => [value, 'x']);
  for (const values of [{}, Object.fromEntries(names)]) expect(prompts.render(name, values)).not.toMatch(/\{\{|<!--/);
  expect(prompts.text(name) === '').toBe(name === 'company-how');
});
