import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Account } from '../../../../../common/records/account.ts';
import { accountList, signInFailures } from '../../../data/models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { linkLost, lostText, RpcError } from '../../../foundation/link/rpc-error.ts';
import { planSignIn } from './plan-sign-in.ts';
import { sendCode } from './send-code.ts';
import { runningPlan, setupView, signInSheet } from './sign-in-state.ts';

const login: Account = {
  id: 'a',
  provider: 'codex',
  label: 'Codex',
  auth: 'cli',
  state: 'needs_login',
  priority: 0,
  enabled: true,
  detected: false,
  createdAt: 0,
};
const report = { clis: [{ provider: 'codex' as const }], localServers: [], envKeys: [], found: [], checkedAt: 0 };

beforeEach(() => void vi.stubGlobal('window', new EventTarget()));
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  accountList.value = [];
  signInFailures.value = {};
  setupView.value = signInSheet.value = undefined;
});

test('a sign-in that is another account’s says so', async () => {
  const work: Account = { ...login, id: 'b', label: 'Work', state: 'ok' };
  vi.spyOn(rpc, 'call').mockResolvedValue({ ...login, signInUrl: 'https://sign.in' });
  const hear = vi.spyOn(rpc, 'on');
  accountList.value = [login, work];
  const flow = planSignIn('codex', { report, scan: async () => {} });
  await expect.poll(() => setupView.value?.url).toBe('https://sign.in');
  accountList.value = [work];
  for (const [, heard] of hear.mock.calls) (heard as (gone: unknown) => void)({ id: 'a', twinOf: 'b' });
  await flow;
  expect(setupView.value).toMatchObject({ text: expect.stringContaining('“Work”, which is connected already') });
});

test.each([
  ['works', () => (accountList.value = [{ ...login, state: 'ok' }]), { text: 'ChatGPT account signed in', tone: 'ok' }],
  ['is removed', () => (accountList.value = []), { text: 'The sign-in was removed – try again.', tone: 'error' }],
  [
    'fails as it did before',
    () => (signInFailures.value = { a: { message: 'Refused', at: 1 } }),
    { text: 'Refused', retry: true },
  ],
])('a plan is installed, added and waited for until its account %s', async (_, happen, last) => {
  const call = vi.spyOn(rpc, 'call').mockResolvedValue({ ...login, signInUrl: 'https://sign.in', code: 'AB-12' });
  accountList.value = [login];
  signInFailures.value = { a: { message: 'Refused', at: 0 } };
  const flow = planSignIn('codex', { report, scan: async () => {} });
  await expect.poll(() => setupView.value?.url).toBe('https://sign.in');
  expect(call.mock.calls.map(([method]) => method)).toEqual(['accounts.install', 'accounts.add']);
  expect([runningPlan.value, signInSheet.value?.code]).toEqual(['codex', 'AB-12']);
  happen();
  await flow;
  expect([runningPlan.value, setupView.value]).toMatchObject([undefined, last]);
});

test('a pasted code is refused by the runtime alone: a lost link ends no sign-in that may have worked', async () => {
  signInSheet.value = { id: 'a', url: 'https://sign.in', working: false };
  const call = vi.spyOn(rpc, 'call').mockRejectedValueOnce(linkLost());
  await expect(sendCode('a', '123')).rejects.toThrow(lostText);
  expect([call.mock.calls.length, signInSheet.value.failed]).toEqual([1, undefined]);
  call.mockRejectedValueOnce(new RpcError({ code: 'not_found', message: 'The sign-in ended' }));
  call.mockResolvedValueOnce({ started: true, url: 'https://sign.in/2' });
  await sendCode('a', '123');
  expect(signInSheet.value).toMatchObject({ url: 'https://sign.in/2', failed: true });
});
