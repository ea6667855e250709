import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { CallerScope } from '../../../common/rpc.ts';
import { recentWarnings } from '../../../machine/log/recent-warnings.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { feedbackRuntime } from '../../feedback/feedback.test-support.ts';

test('only the person’s own window hears that this PC receives', async () => {
  const { services, store, folder } = await feedbackRuntime();
  const status = (scope?: CallerScope) => callMethod(services, 'feedback.status', {}, scope);
  expect(await status()).toEqual({ sending: true, receiving: false });
  const serviceAccountPath = join(folder, 'key.json');
  writeFileSync(serviceAccountPath, store.keyFile());
  const { project, apiKey } = store.receiver('');
  const { receiver } = await callMethod(services, 'feedback.setup', { project, apiKey, serviceAccountPath });
  expect(receiver).toEqual({ publicKey: expect.stringMatching(/^[\w-]{43}$/), project, apiKey });
  expect([await status(), await status(callers.lanPhone)]).toEqual([
    { sending: true, receiving: true },
    { sending: true, receiving: false },
  ]);
  expect(await callMethod(services, 'feedback.inboxFetch')).toMatchObject({ total: 0 });
});

test('a page gets its text back without secrets', async () => {
  const { services } = await feedbackRuntime();
  await services.secrets.save({ id: 'bank', label: 'Bank', kind: 'password', value: 'correct horse' });
  const text = 'With correct horse\nit fails.';
  expect(await callMethod(services, 'feedback.context', { text }, callers.lanPhone)).toEqual({
    text: 'With secret://bank\nit fails.',
  });
});

test('technical details go along where the person wants them, without the names of people and files', async () => {
  const { services } = await feedbackRuntime();
  recentWarnings.add(0, 'warn', 'mail not read', { agent: 'Mara' });
  services.settings.update({ feedback: { includeDiagnostics: true } });
  const { diagnostics } = await callMethod(services, 'feedback.context', { text: 'It fails.' });
  expect(diagnostics).toMatch(/Node\.js v.*\n1970-01-01T00:00:00\.000Z warn mail not read/s);
  expect(diagnostics).not.toContain('Mara');
});

test('who may not touch stored keys cannot replace the team’s', async () => {
  const { services } = await feedbackRuntime();
  services.settings.update({ security: { mode: 'secure', message: 'yes' } });
  const params = { project: 'made-up', apiKey: 'x', serviceAccountPath: '/x', rotate: true };
  await expect(callMethod(services, 'feedback.setup', params, callers.script)).rejects.toThrow('is closed on this PC');
});

test.each<[string, object, string, CallerScope?]>([
  ['context', { text: ' ' }, 'Invalid parameter "text": expected a non-empty string.'],
  ['inboxMark', { id: 'a' }, 'Invalid parameter "as": expected "done", "irrelevant" or null.'],
  ['inboxMark', { id: 'a', as: 'done' }, 'This report is not in the inbox.'],
  ['inboxRemove', { id: 'a.b' }, 'Invalid parameter "id": expected a report id.'],
  ['inboxImage', { id: 'a', index: 6 }, 'Invalid parameter "index": expected a number ≤ 5.'],
  ['inboxFile', { id: 'a', index: 3 }, 'This report has no such file.'],
  ['inboxFetch', {}, 'This PC has no team key for feedback. Run ot feedback setup first.'],
  ['inboxList', {}, 'HTTPS', callers.lanPhone],
  ['status', {}, 'not allowed', callers.colleague('per_ann00000')],
])('feedback.%s refuses %o', async (method, params, refusal, scope) => {
  const { services } = await feedbackRuntime();
  await expect(callMethod(services, `feedback.${method}`, params, scope)).rejects.toThrow(refusal);
});
