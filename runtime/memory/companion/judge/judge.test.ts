import { expect, test, vi } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import type { TaskResult } from '../../../../common/records/task.ts';
import { companionCompany } from '../companion.test-support.ts';

const missingFile = [{ kind: 'file' as const, label: 'Report', ref: '/report.pdf' }];
test.each([
  [{ summary: ' ' }, {}, { ok: false, fact: true, reason: 'The result has no summary and no evidence.' }],
  [
    { evidence: missingFile },
    { met: true },
    { ok: false, fact: true, reason: expect.stringMatching(/^The evidence does not hold: .*report/) },
  ],
  [{}, { met: true }, { ok: true, checked: true, reason: 'done-condition met (checked by test:small)' }],
  [{}, { met: false, missing: 'x'.repeat(300) }, { ok: false, reason: `The result does not show: ${'x'.repeat(200)}` }],
  [
    {},
    { met: false, missing: '  ' },
    { ok: true, checked: false, reason: 'verifier unsure; result accepted as claimed' },
  ],
  [
    {},
    () => Promise.reject(new Error('down')),
    { ok: true, checked: false, reason: 'verifier failed; result accepted as claimed' },
  ],
])('the verdict on %j when the model says %j', async (claim, said, verdict) => {
  const { services, subconscious, answer, mara } = await companionCompany();
  const task = services.tasks.create({
    title: 'Report',
    doneWhen: 'It is sent',
    assigneeKind: 'agent',
    assigneeId: mara,
    createdBy: humanId,
  });
  answer(said);
  const result: TaskResult = { summary: 'Sent.', evidence: [], verification: 'claimed_by_agent', ...claim };
  expect(await subconscious.verify(task, result)).toMatchObject(verdict);
});

test.each([
  [
    { choice: 'Wait 300 seconds', confidence: 0.2 },
    { action: 'wait', seconds: 300 },
  ],
  [{ choice: 'Abort', confidence: 0.55 }, { action: 'abort' }],
  [
    { choice: 'Abort', confidence: 0.5 },
    { action: 'wait', seconds: 46 },
  ],
  [{ confidence: 0 }, { action: 'wait', seconds: 46 }],
])('a call past its time, when the decision is %j', async (decision, outcome) => {
  const { services, subconscious, agent } = await companionCompany();
  vi.spyOn(services.decisions, 'decide').mockResolvedValue({ ...decision, by: 'judge' });
  const times = { elapsedSeconds: 46, timeoutSeconds: 45.2, signal: new AbortController().signal };
  expect(await subconscious.toolTimeout({ agent, tool: 'shell.exec', args: {}, output: '', ...times })).toMatchObject(
    outcome,
  );
});

test('the verifier is told five of the open steps', async () => {
  const { services, subconscious, asked, mara } = await companionCompany();
  const mine = { assigneeKind: 'agent', assigneeId: mara, createdBy: humanId } as const;
  const task = services.tasks.create({ ...mine, title: 'Move', doneWhen: 'All is moved' });
  for (const title of 'ABCDEFG') services.tasks.create({ ...mine, title, parentId: task.id });
  await subconscious.verify(task, { summary: 'Moved.', evidence: [], verification: 'claimed_by_agent' });
  expect(asked[0]?.prompt).toContain('Evidence: none\nSteps: 0/7 done; open: "A", "B", "C", "D", "E" +2 more');
});
