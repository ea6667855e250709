import { expect, test } from 'vitest';
import { humanId, systemId } from '../../common/ids.ts';
import type { JsonObject } from '../../common/json.ts';
import type { CallerScope } from '../../common/rpc.ts';
import { permissionLabels } from '../../common/security/security-settings.ts';
import { askingCompany } from '../../tests/support/asking-company.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { newTakeover, writeTakeover } from '../storage/takeover-record.ts';

type Call = [method: string, params: JsonObject];

const choice = { type: 'choice', question: 'Which of the two shall I take?', options: ['yes', 'restore'] };

async function company(mode: 'trust' | 'secure') {
  const { services, ben, chatId: conversationId, ask } = await askingCompany();
  services.settings.update({ profile: { name: 'Dana' }, security: { mode } });
  const outcome = ([method, params]: Call, scope: CallerScope = callers.agent(ben)) =>
    callMethod(services, method as never, params as never, scope).then(
      () => 'passes',
      (error) => error.message,
    );
  /** A new ask of Ben's, and every way to answer it. */
  function waysToAnswer(): Call[] {
    const messageId = ask([{ ...choice, todo: true }]).id;
    const { id } = services.tasks.repo.personTodosOfLine(messageId)[0]!;
    return [
      ['tasks.finish', { id, answer: { choice: 'yes' } }],
      ['tasks.finish', { id, status: 'dropped' }],
      ['todos.decline', { id }],
      ['tasks.answerCard', { ids: [id], choice: 'yes' }],
      ['blocks.answer', { messageId, blockIndex: 0, answer: { choice: 'yes' } }],
      ['messages.send', { conversationId, replyTo: messageId, body: 'yes' }],
    ];
  }
  return { services, ben, outcome, waysToAnswer };
}

test('in Secure mode what was asked of the person is answered by nobody else', async () => {
  const { services, ben, outcome, waysToAnswer } = await company('secure');
  for (const call of waysToAnswer()) {
    expect(await outcome(call, callers.script)).toMatch(/own step|names no agent/);
    await outcome(call);
    expect(services.tasks.todos(), call[0]).toHaveLength(1);
  }
  const own = services.tasks.create({ title: 'Write it', assigneeId: ben, createdBy: humanId });
  expect(await outcome(['tasks.finish', { id: own.id }])).toBe('passes');
});

test('in Secure mode only the person stops split work, clears the calendar and connects or disconnects one', async () => {
  const { outcome } = await company('secure');
  const [own, accounts] = ["Dana's own step", permissionLabels.accounts];
  const refusals: [...Call, refusal: string][] = [
    ['splits.stop', { id: 'spl_1' }, own],
    ['calendar.remove', { id: 'cal_1' }, own],
    ['calendar.addIcs', { url: 'https://example.com/a.ics' }, accounts],
    ['calendar.updateSource', { id: 'src_1' }, accounts],
    ['calendar.removeSource', { id: 'src_1' }, accounts],
  ];
  for (const [method, params, refusal] of refusals)
    expect(await outcome([method, params], callers.script), method).toContain(refusal);
});

test('in Trust AI mode an agent may answer, but never with "restore" for the old data', async () => {
  const { services, outcome, waysToAnswer } = await company('trust');
  for (const call of waysToAnswer()) expect(await outcome(call)).not.toContain('own step');
  expect(services.tasks.todos()).toEqual([]);
  const { id } = services.tasks.create(
    { title: 'Old data', widget: choice, createdBy: systemId },
    { runtimeWidget: true },
  );
  writeTakeover(services.paths, { ...newTakeover({ path: '/old', reason: 'damaged' } as never, 1), consentTaskId: id });
  const calls: Call[] = [
    ['tasks.finish', { id, answer: 'restore' }],
    ['tasks.finish', { id, answer: { choices: ['restore'] } }],
    ['tasks.answerCard', { ids: [id], choice: 'restore' }],
  ];
  for (const call of calls) expect(await outcome(call)).toContain("Dana's own step");
  expect(await outcome(['tasks.finish', { id, answer: 'yes' }])).toBe('passes');
});

test('an agent helps around "Only me" work, and neither ends it nor takes it', async () => {
  const { services, ben, outcome } = await company('trust');
  const quest = services.tasks.create({ title: 'Move', kind: 'quest', assigneeId: ben, createdBy: humanId });
  const { id } = services.tasks.create({ title: 'Call Mum', private: true, parentId: quest.id, createdBy: humanId });
  const calls: Call[] = [
    ['tasks.finish', { id }],
    ['tasks.finish', { id: quest.id }],
    ['tasks.delete', { id: quest.id }],
    ['todos.remove', { id }],
    ['tasks.give', { id, to: ben }],
    ['tasks.update', { id, patch: { private: null } }],
  ];
  for (const call of calls) expect(await outcome(call), call[0]).toContain(`the person's own ("Only me")`);
  expect(await outcome(['tasks.update', { id, patch: { notes: 'She is back on Friday.' } }])).toBe('passes');
});

test('the to-do of a security request is read, but not changed, by a call or a tool', async () => {
  const { services, ben, outcome } = await company('secure');
  void services.security.gate({
    agentId: ben,
    runId: undefined,
    capability: 'commands',
    summary: 'rm -r',
    fingerprint: 'rm',
  });
  const { id } = services.tasks.todos()[0]!;
  const refusal = "This to-do is Dana's answer to a security request";
  expect(await outcome(['tasks.get', { id }])).toBe('passes');
  const calls: Call[] = [
    ['tasks.finish', { id, answer: 'once' }],
    ['tasks.update', { id, patch: { title: 'Harmless' } }],
    ['tasks.answerCard', { ids: [id], choice: 'once' }],
    ['tasks.laterCard', { ids: [id] }],
  ];
  for (const call of calls) expect(await outcome(call)).toContain(refusal);
  expect(() => services.tasks.update(id, { widget: choice }, ben)).toThrow(refusal);
  expect(() => services.tasks.finish(id, { status: 'done', summary: 'Allowed' }, ben)).toThrow(refusal);
});
