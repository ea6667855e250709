import { expect, test, vi } from 'vitest';
import type { Account } from '../../../../../common/records/account.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { removeWithKey, replaceAccount } from './account-actions.ts';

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

test('a key goes with its account only when nothing else works with it', async () => {
  const secrets = [{ id: 'free' }, { id: 'shared', usedBy: ['app'] }];
  const call = vi
    .spyOn(rpc, 'call')
    .mockImplementation((async (method: string) => (method === 'secrets.list' ? secrets : {})) as never);
  for (const id of ['free', 'shared', 'gone']) await removeWithKey({ id, secretId: `secret://${id}` } as Account);
  expect(call.mock.calls.filter(([method]) => method === 'secrets.delete')).toEqual([
    ['secrets.delete', { id: 'free' }],
  ]);
  vi.restoreAllMocks();
});
