import { expect, test } from 'vitest';
import { systemId } from '../../../../common/ids.ts';
import { securityOrigin } from '../../../../common/records/is-request.ts';
import type { Task } from '../../../../common/records/task.ts';
import { sampleTask } from '../../../../tests/support/sample-task.ts';
import { countsNow } from './counts-now.ts';
import type { KeptCall } from './stored-press.ts';

const step = { origin: securityOrigin, widget: { type: 'choice' } };
const payment = { widget: { type: 'approve', amount: '300 €' } };
const login = { widget: { type: 'form', fields: [{ kind: 'secret' }] } };
const access = { createdBy: systemId, widget: { type: 'choice', accessRequestId: 'a' } };
const hall = { widget: { type: 'choice' } };

const id = 'task';
const finish = (answer?: object, more = {}) =>
  ({ method: 'tasks.finish', params: { id, answer, ...more } }) as KeptCall;
const card = (given: object) => ({ method: 'tasks.answerCard', params: { ids: [id, 'work'], ...given } }) as KeptCall;
const block = (answer: object) =>
  ({ method: 'blocks.answer', params: { messageId: 'm', blockIndex: 0, answer } }) as KeptCall;

test.each<[string, Partial<Task>, KeptCall, boolean]>([
  ['a yes to a step', step, finish({ choice: 'once' }), true],
  ['a tick on one', step, finish(), true],
  ['a no to a step', step, finish({ choice: 'decline' }), false],
  ['dropping one', step, finish(undefined, { status: 'dropped' }), false],
  ['a yes to a step that work waits for', step, card({ choice: 'once' }), true],
  ['words for an answer there', step, card({ reply: 'Yes, do it' }), true],
  ['a no there', step, card({ choice: 'decline' }), false],
  ['a yes to a payment', payment, block({ approved: true }), true],
  ['a yes to a payment that work waits for', payment, card({}), true],
  ['a no to a payment', payment, block({ approved: false }), false],
  ['a password', login, block({ values: {} }), true],
  ['access to a secret', access, finish({ choice: 'yes' }), true],
  ['an ordinary choice', hall, card({ choice: 'Dock' }), false],
  ['an ordinary tick', {}, finish(), false],
])('whether %s must not wait for a link', (_, more, call, expected) => {
  expect(countsNow(call, [undefined, sampleTask(id, more)])).toBe(expected);
  if (call.method === 'blocks.answer') expect(countsNow(call, [], more.widget)).toBe(expected);
});
