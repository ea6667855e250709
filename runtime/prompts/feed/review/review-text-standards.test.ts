import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeFileAtomic } from '../../../../machine/files/write-file-atomic.ts';
import { companyWithShippedTexts } from '../shipped.test-support.ts';
import { reviewTextStandards } from './review-text-standards.ts';

async function reviewing() {
  const company = await companyWithShippedTexts();
  const { services } = company;
  const inData = (path: string) => join(services.paths.data, path);
  return {
    ...company,
    inData,
    put: (path: string, text: string) => writeFileAtomic(inData(path), text),
    startWith(files: Record<string, string>) {
      company.ship(files);
      reviewTextStandards(services);
    },
  };
}

test('a copy that only repeated the old standard follows the new one, and nobody is woken', async () => {
  const { services, startWith, put, woken } = await reviewing();
  put('prompts/identity.md', 'Old.\r\n');
  services.securityTexts.save('secure', 'money', 'Old.', { kind: 'person', name: 'Dana' });
  startWith({ 'prompts/identity.md': '<!-- a -->Old.', 'security/secure/money.md': 'Old.' });
  startWith({ 'prompts/identity.md': 'New.', 'security/secure/money.md': 'New.' });
  expect([services.promptTexts.text('identity'), services.securityTexts.fileText('secure', 'money')]).toEqual([
    'New.',
    null,
  ]);
  expect([woken(), services.log.problems()]).toEqual([{}, []]);
});

test('a copy that the team changed stays, and the lead reviews each new standard once', async () => {
  const { services, startWith, put, takeWakes, mara } = await reviewing();
  put('prompts/skills.md', 'Ours.');
  startWith({ 'prompts/skills.md': 'Same.\nOld.' });
  startWith({ 'prompts/skills.md': 'Same.\nNew.' });
  const [wake, ...more] = takeWakes(mara);
  expect(wake?.note).toMatch(/prompts\/skills\.md.+\nwas: Old\.\nnow: New\.\n.+I decide for the team/s);
  expect(readFileSync(/And now: (.+)/.exec(wake!.note!)![1]!, 'utf8')).toBe('Same.\nNew.\n');
  startWith({});
  expect([more, takeWakes(mara), services.promptTexts.text('skills')]).toEqual([[], [], 'Ours.']);
});

test('while the lead works on another PC, the standard that the copy came from is remembered', async () => {
  const { services, startWith, takeWakes, mara } = await reviewing();
  services.securityTexts.save('secure', 'web', 'Ours.', { kind: 'person', name: 'Dana' });
  const moveLead = (device: string | null) =>
    services.db.run('UPDATE agents SET device_id = ? WHERE id = ?', [device, mara]);
  moveLead('dev_other000');
  for (const text of ['One.', 'Two.', 'Three.']) startWith({ 'security/secure/web.md': text });
  expect(takeWakes(mara)).toEqual([]);
  moveLead(null);
  startWith({});
  expect(takeWakes(mara)[0]?.note).toMatch(/was: One\.\nnow: Three\..+the person's to change/s);
});

test('agents are told when their own copy hides the change', async () => {
  const { services, startWith, put, woken, takeWakes, ben, ida, theo } = await reviewing();
  const standard = (line: string) => ({ 'prompts/standard.md': `# How I work\n${line}\n\n## My role\n{{role}}` });
  services.agentCore.write(ben, '# How I work\nMy way.\n\n## My role\nBooks');
  services.agentCore.write(ida, '# How I work\nNew.\n\n## My role\nSales');
  put(`agents/${theo}/prompts/language.md`, 'Mine.');
  startWith({ ...standard('Old.'), 'prompts/language.md': 'Old.' });
  startWith({ ...standard('New.'), 'prompts/language.md': 'New.' });
  expect(woken()).toEqual({ Ben: 'review', Theo: 'review' });
  expect(takeWakes(ben)[0]?.note).toContain('I have my own copy at the top of my SYSTEM.md');
});

test('an unreadable company copy holds up its own review only, and wakes nobody again and again', async () => {
  const { services, startWith, put, woken, theo } = await reviewing();
  put('prompts/language.md', '\0');
  put('prompts/router.md', 'Old.');
  put(`agents/${theo}/prompts/language.md`, 'Mine.');
  for (const text of ['Old.', 'New.']) startWith({ 'prompts/language.md': text, 'prompts/router.md': text });
  expect([woken(), services.promptTexts.text('router')]).toEqual([{}, 'New.']);
  expect(services.log.problems()).toContain('text standard not reviewed');
});

test('the two team standards of an older version are handed to those who had changed them', async () => {
  const { services, startWith, put, inData, takeWakes, mara, ben } = await reviewing();
  services.kv.set('prompt-defaults', 'standard-agent', { text: '# How I work\nWorkers.' }, 1);
  services.agentCore.write(ben, '# How I work\nMy way.');
  put('prompts/standard-manager.md', 'Ours.');
  startWith({ 'prompts/standard.md': '# How I work\nAll.' });
  const kept = /I kept it at (.+)\.\n/.exec(takeWakes(mara)[0]!.note!)![1]!;
  expect([readFileSync(kept, 'utf8'), existsSync(inData('prompts/standard-manager.md'))]).toEqual(['Ours.\n', false]);
  expect(takeWakes(ben)[0]?.note).toContain('was: Workers.\nnow: All.');
});
