import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { currentManifestText, manifestFile } from '../../../scripts/text-manifest.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { standardHowIWork } from '../../org/agents/standard-text.ts';
import type { PromptName } from './prompt-names.ts';
import { promptNames } from './prompt-names.ts';
import { namesIn } from './render-template.ts';

test("an agent's copy goes before the company's, and that before the standard", async () => {
  const { services, mara } = await testCompany();
  const { promptTexts } = services;
  const levels = (name: PromptName) => [
    promptTexts.resolve(name, { agentId: mara }).level,
    promptTexts.resolve(name).level,
  ];
  for (const name of ['language', 'onboarding'] as const) {
    promptTexts.saveCopy(name, '<!-- only a note -->', mara);
    expect(levels(name)).toEqual(['standard', 'standard']);
    promptTexts.saveCopy(name, 'Ours.');
    promptTexts.saveCopy(name, 'Mine.', mara);
  }
  expect([levels('language'), levels('onboarding')]).toEqual([
    ['agent', 'company'],
    ['company', 'company'],
  ]);
  expect(promptTexts.text('language', { agentId: '../prompts', variant: 'english' })).toBe('Ours.');
  expect(promptTexts.standardText('language', 'english')).not.toBe(promptTexts.standardText('language'));
  expect(promptTexts.standardText('skills', 'english')).toBe(promptTexts.standardText('skills'));
});

test("a company's standard reaches its agents whatever line it begins with", async () => {
  const { services } = await testCompany();
  for (const text of ['Be brief.', '# Our way\nBe brief.\n\n## My role\nHelp.', '# How I work\nBe brief.']) {
    services.promptTexts.saveCopy('standard', text);
    const how = standardHowIWork(services.promptTexts, 'worker', {});
    expect(how).toMatch(/^# How I work\n.*Be brief\.$/s);
  }
});

test("what the company's texts say of its own templates reaches the agents as it stands", async () => {
  const { promptTexts } = await testServices();
  const own = 'Offers begin with "Dear {{name}},"{{#items}} and list {{item}}{{/items}}.';
  promptTexts.saveCopy('company-how', `${own}\n{{team}}\nAsk {{user_name}}.`);
  expect(promptTexts.render('company-how', { user_name: 'Dana', team: '' })).toBe(`${own}\nAsk Dana.`);
});

test('the manifest lists every shipped text as it is (`npm run texts` updates it)', () => {
  expect(readFileSync(manifestFile, 'utf8')).toBe(currentManifestText());
});

test.each(promptNames)('the shipped text %s leaves no tag behind, whichever values are given', async (name) => {
  const { promptTexts } = await testServices();
  const names = namesIn(promptTexts.text(name)).map((value) => [value, 'x']);
  for (const values of [{}, Object.fromEntries(names)])
    expect(promptTexts.render(name, values)).not.toMatch(/\{\{|<!--/);
  expect(promptTexts.text(name) === '').toBe(name === 'company-how');
});
