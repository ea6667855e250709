import { expect, test, vi } from 'vitest';
import type { Account } from '../../../../../common/records/account.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { replaceAccount } from './account-actions.ts';

test.each([
  ['https://ai.example/v1', { priority: 3, credits: true, ownServer: true }],
  ['https://other.example/v1', { priority: 3 }],
])('an account that is entered again at %s keeps what was chosen for it there', async (baseUrl, kept) => {
  const old = { id: 'old', provider: 'compatible', baseUrl: 'https://ai.example/v1', priority: 3 };
  const added = { id: 'new', provider: 'compatible', baseUrl, priority: 9 };
  const call = vi.spyOn(rpc, 'call').mockResolvedValue(added as never);
  const connection = { provider: 'compatible', baseUrl, apiKey: 'made-up' } as const;
  await replaceAccount({ ...old, credits: true, ownServer: true } as Account, connection);
  expect(call.mock.calls).toEqual([
    ['accounts.add', connection],
    ['accounts.update', { id: 'new', ...kept }],
    ['accounts.remove', { id: 'old' }],
  ]);
  vi.restoreAllMocks();
});
