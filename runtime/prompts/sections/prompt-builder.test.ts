import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { addLinkedPc } from '../../calendar/linked-pc.test-support.ts';
import { toolOffer } from '../../tools/offer/tool-offer.ts';
import { ownerReads } from '../../visibility/readers.ts';
import { promptRequest, stableTexts } from './prompt.test-support.ts';
import { promptValues } from './prompt-values.ts';

test('the stable half and the tools stay the same, byte for byte, while time, chats and work go on', async () => {
  const { services, mara, ben, chat, say, now } = await danasCompany();
  const cached = (more = {}) => {
    const request = promptRequest(services, mara, more);
    const offer = toolOffer(services, { agent: request.agent, mode: request.mode.key }, { dynamicTools: true });
    return JSON.stringify([services.prompts.prompt(request).stable, offer]);
  };
  const before = cached();
  const conversationId = chat([mara, ben]);
  say(conversationId, 'Hello');
  services.tasks.repo.insert(sampleTask('t1', { assigneeId: mara }));
  services.agents.update(ben, { status: 'paused' });
  vi.spyOn(services.clock, 'now').mockReturnValue(now + 400 * dayMs);
  expect(cached({ conversationId, taskId: 't1' })).toBe(before);
});

test("an agent reads its role, its way of working, the company's lines and the person's note, without secrets", async () => {
  const { services, mara, ben } = await danasCompany();
  await services.secrets.save({ id: 'shop', label: 'Shop', kind: 'password', value: 'hunter2-hunter2' });
  services.promptTexts.saveCopy('company-how', 'We sign as {{user_name}}.');
  services.agentCore.setHuman(ben, 'The key is hunter2-hunter2');
  services.agents.update(ben, { instructions: '# How I work\nFor {{user_name}}.<!-- x -->\n\n\n\n## My role\nPack.' });

  const bens = stableTexts(services, promptRequest(services, ben));
  expect(Object.keys(bens).filter((name) => name !== 'skills')).toEqual(
    'identity system-md environment more-tools rich-answers mode security language human'.split(' '),
  );
  expect(bens.identity).toContain('I report to Mara');
  expect(bens['system-md']?.split('\n').slice(2).join('\n')).toBe(
    '## My role\nPack.\n\n# How I work\nFor Dana.\n\n## How we work here (Dana, Settings › AI)\nWe sign as Dana.',
  );
  expect(bens.human).toBe('## From Dana\nThe key is secret://shop');

  const maras = stableTexts(services, promptRequest(services, mara));
  expect(maras['system-md']).toMatch(/## My role.*# How I work\n.*\*\*I lead\.\*\*/s);
  expect(maras.human).toBeUndefined();

  expect(maras.identity).toContain('The owner is Dana');
  services.pcs.store.upsert({ ...testDevice('firm'), joinedAs: 'employee' });
  expect(stableTexts(services, promptRequest(services, mara)).identity).toContain('Dana works there');
});

test("the mode's section drops the title of its file, and falls back on the description", async () => {
  const { services, ben } = await danasCompany();
  const shown = (instructions: string, description = 'Short.') => {
    const mode = { ...services.modes.get('general'), name: 'M', instructions, description };
    return stableTexts(services, promptRequest(services, ben, { mode })).mode?.replace('## Mode: M\n', '');
  };
  expect([shown('# T\r\n\r\nDo.'), shown('# T\n'), shown('# T'), shown('', ' ')]).toEqual([
    'Do.',
    'Short.',
    '# T',
    undefined,
  ]);
});

test('a kept session is told of the tools that it did not begin with', async () => {
  const { services, ben } = await danasCompany();
  const more = (direct?: string[]) => stableTexts(services, promptRequest(services, ben, { direct }))['more-tools'];
  expect(more()).not.toContain('files.read');
  expect(more(['tools.call'])).toContain('files.read – ');
  expect(more(['files.read'])).toBeUndefined();
});

test('a manager is told of fifteen reports by name, and a report of the person it reports to', async () => {
  const { services, theo, ann } = await danasCompany();
  for (let n = 26; n > 9; n--) services.agents.create({ name: `A${n}`, managerId: theo, createdBy: humanId });
  expect(promptValues(services, services.agents.update(theo, { managerId: ann }), ownerReads)).toMatchObject({
    reports: expect.stringMatching(/^A10.*, A24[^,]* and 2 more$/),
    manager_name: `Ann (colleague, ${ann})`,
  });
});

test('whoever is made a CEO has the owner’s say once a PC of theirs holds the company', async () => {
  const { services, theo, ann } = await danasCompany();
  const leading = () => promptValues(services, services.agents.require(theo), ownerReads).ceos;
  const user = services.numbers.userOf(ann)?.n;
  addLinkedPc(services.db, 'from-before', { user, pairedAt: services.clock.now() - 1 });
  services.people.save({ id: ann, role: 'ceo' });
  expect(leading()).toBe('');
  addLinkedPc(services.db, 'joined-since', { user, pairedAt: services.clock.now() + 1 });
  expect(leading()).toBe(`Ann (${ann})`);
});

test('a failing section is marked, secrets are masked, and a part of a split reads only what it needs', async () => {
  const { services, mara, ben, chat, say } = await danasCompany();
  services.tasks.repo.insert(sampleTask('t1', { assigneeId: mara }));
  say(chat([mara, ben]), 'The key is hunter2-hunter2', { authorId: ben });
  await services.secrets.save({ id: 'shop', label: 'Shop', kind: 'password', value: 'hunter2-hunter2' });
  const prompt = (thread: string) =>
    services.prompts.prompt(promptRequest(services, mara, { conversationId: chat([mara]), taskId: 't1', thread }));
  expect(prompt('split:p1').sections.map(({ name }) => name)).toEqual(
    'now split environment chats told task'.split(' '),
  );

  services.agents.list = () => {
    throw new Error('broken');
  };
  const { sections, volatile } = prompt('main');
  expect(sections.filter(({ failed }) => failed)).toEqual([{ name: 'team', text: '', failed: true }]);
  expect(volatile).toMatch(
    /^## Now\nIt is Mon 2 Mar 2026, 10:00 \(Europe\/Berlin\).*The key is secret:\/\/shop"\n\n## My quests/s,
  );
});
