import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { testWork } from '../../../../tests/support/test-work.ts';
import { anAccount } from '../../../models/accounts/account.test-support.ts';
import type { Decision } from '../../../models/decisions/decision.ts';
import type { DecisionService } from '../../../models/decisions/decision-service.ts';
import type { NewTask } from '../changes/create-task.ts';
import { placeTeamTask } from './route-work.ts';

/** `place` makes ownerless work and runs the router on it; nothing else does. */
async function routing(available = true) {
  const decide = vi.fn<DecisionService['decide']>();
  const work = await testWork({
    decisions: { available: () => available, decide },
    ownership: { place: async () => {} },
  });
  const { services } = work;
  services.people.save({ id: work.ann, scopes: { spaces: [] } });
  const ownerless = (more: Partial<NewTask> = {}, team?: string) =>
    services.tasks.create({ title: 'Invoice for Acme', createdBy: humanId, assigneeKind: 'team', ...more }, { team })
      .id;
  return {
    ...work,
    decide,
    ownerless,
    place: (...args: Parameters<typeof ownerless>) => placeTeamTask(services, ownerless(...args)),
  };
}

test.each<[Decision | Error, string]>([
  [{ choice: ' Ida ', reason: 'She writes invoices.', by: 'api', confidence: 1 }, 'Ida · She writes invoices.'],
  [{ choice: 'Ann – person', by: 'api', confidence: 1 }, "Ann · Ann – the router's pick."],
  [{ none: true, by: 'api', confidence: 1 }, 'Mara · Unsure – Mara (personal manager) places it.'],
  [
    {
      none: true,
      reason: 'Nobody bills!',
      second: { choice: 'Ben', reason: 'Ben – knows Acme.' },
      by: 'api',
      confidence: 1,
    },
    'Mara · Unsure – Mara (personal manager) decides: Nobody bills. Closest: Ben (knows Acme).',
  ],
  [
    { by: 'timeout', confidence: 1 },
    'Mara · Not placed – the router did not answer (timeout). Mara (personal manager) places it.',
  ],
  [
    { choice: 'Zed', by: 'api', confidence: 1 },
    'Mara · Not placed – the router did not answer (unreadable answer). Mara (personal manager) places it.',
  ],
  [new Error('down'), 'Mara · Not placed – the router did not answer (error). Mara (personal manager) places it.'],
])('the answer %j', async (answer, handoff) => {
  const { decide, place, lines } = await routing();
  decide.mockImplementation(async () => (answer instanceof Error ? Promise.reject(answer) : answer));
  const task = (await place())!;
  expect(lines(task.id)).toEqual([`the person → ${handoff}`]);
  expect(task.ledger.routed?.why).toBe(handoff.includes('Not placed') ? undefined : handoff.split(' · ')[1]);
});

test('without a model the work goes to the one of its team, the lead of its space, or back to its giver', async () => {
  const { services, decide, place, lines, ann, ida, mara } = await routing(false);
  const spaceId = services.agents.spaces.save({ name: 'Shop', kind: 'custom' }).id;
  const head = services.agents.create({
    name: 'Hugo',
    template: 'head',
    managerId: mara,
    spaceId,
    createdBy: humanId,
  }).id;
  services.agents.update(ida, { team: 'Billing' });

  const plain = (await place())!;
  expect([plain.assigneeId, lines(plain.id)]).toEqual([mara, ['the person → Mara']]);
  expect((await place({ spaceId }))?.assigneeId).toBe(head);
  expect((await place({}, ' billing '))?.assigneeId).toBe(ida);
  expect((await place({ createdBy: ann }))?.assigneeId).toBe(ann);
  expect(decide).not.toHaveBeenCalled();
  expect(services.log.problems()).toEqual([]);
});

test("the owner's work for nobody stays where the company's work is done", async () => {
  const { services, decide, place } = await routing();
  decide.mockResolvedValue({ none: true, by: 'api', confidence: 1 });
  services.accounts.save(anAccount({ id: 'home', provider: 'ollama', auth: 'local' }));
  services.settings.update({ routing: { work: 'ollama:llama' } });
  await place();
  expect(decide.mock.lastCall?.[0].bound).toEqual({ nearby: true });
});

test('whoever takes the work while the router thinks keeps it; a pick that cannot take it leaves it with its giver', async () => {
  const { services, tasks, decide, ownerless, place, ben, ida, theo } = await routing();
  const id = ownerless();
  decide.mockImplementationOnce(() =>
    tasks.give(id, theo, humanId).then(() => ({ choice: 'Ida', by: 'api', confidence: 1 })),
  );
  expect([await placeTeamTask(services, id), tasks.require(id).assigneeId]).toEqual([undefined, theo]);

  decide.mockImplementationOnce(async () => {
    services.agents.archive(ida);
    return { choice: 'Ida', by: 'api', confidence: 1 };
  });
  expect((await place({ createdBy: ben }))?.assigneeId).toBe(ben);
});

test('the model reads the work, similar work, each target and a fresh company picture', async () => {
  const { services, add, chat, decide, place, ben, ida, theo } = await routing();
  services.agents.update(ben, { role: 'Bookkeeper', team: 'Billing' });
  services.agentCore.write(ben, '# Ben\n\n## My role\nI keep\nthe books.\n\n## Notes\nNone');
  services.agents.update(theo, { status: 'paused' });
  add('Acme invoice for March', ben);
  chat([ben]);
  const looked = new Date(services.clock.now()).toISOString();
  writeFileSync(
    join(services.paths.data, 'company-picture.md'),
    `<!-- company picture · looked ${looked} · through 1 · model m -->\nAll quiet.\n`,
  );
  decide.mockResolvedValue({ none: true, by: 'api', confidence: 1 });
  await place({ createdBy: ida, notes: 'Net 30' });

  const { options = [], context, instructions } = decide.mock.calls[0]![0];
  expect(options.toSorted()).toEqual(['Ben – Bookkeeper', 'Mara']);
  expect(instructions).toMatch(/^I place/);
  expect(context).toMatch(
    /^## The work\nFrom: Ida \(an agent\)\nTitle: Invoice for Acme\nNotes: Net 30\n\n## Similar open work/,
  );
  expect(context).toContain('- "Acme invoice for March" – Ben – Bookkeeper\n');
  expect(context).toContain(
    '### Ben – Bookkeeper\nagent · specialist · reports to Mara · team Billing · 1 open · free\n' +
      'Role: I keep the books.\nOpen work: Acme invoice for March\nChats: Launch',
  );
  expect(context).toMatch(/\n\n## The company now\nAll quiet\.$/);
});

test("for a colleague's work the model doesn't read what the owner told an agent alone", async () => {
  const { services, decide, place, ann, ben } = await routing();
  services.people.save({ id: ann, scopes: { spaces: 'all' } });
  services.agentCore.write(ben, '## My role\nI keep the books.');
  services.agentCore.write(ben, '## My role\nI keep the books.\nDana sells the company.', 'agent');
  decide.mockResolvedValue({ none: true, by: 'api', confidence: 1 });
  for (const createdBy of [humanId, ann]) await place({ createdBy });
  expect(decide.mock.calls.map(([{ context }]) => context?.includes('Dana sells'))).toEqual([true, false]);
});
