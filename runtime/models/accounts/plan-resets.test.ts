import { expect, test, vi } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import { EngineRegistry } from '../../engines/engine-registry.ts';
import { anAccount } from './account.test-support.ts';
import { AccountsService } from './accounts-service.ts';

test('a reset without an answer is sent again under its key, and only an answer frees the key', async () => {
  const services = await testServices();
  const { accounts } = services;
  // Each time as after a restart.
  const use = (id: string, creditId?: string) => new AccountsService(services, false).useReset(id, creditId);
  accounts.save(anAccount({ id: 'plan', provider: 'codex', auth: 'cli' }));
  accounts.save(anAccount({ id: 'off', provider: 'codex', auth: 'cli', enabled: false }));
  accounts.save(anAccount({ id: 'other', provider: 'claude', auth: 'cli' }));
  await expect(use('other')).rejects.toThrow('Only a ChatGPT plan has resets.');
  await expect(use('off')).rejects.toThrow('Turn this account on first.');
  await expect(use('plan')).rejects.toThrow('Codex is not installed or could not start.');

  const down = new OstrelError('unavailable', 'Down.');
  const consumeReset = vi
    .fn()
    .mockRejectedValueOnce(down)
    .mockRejectedValueOnce(new OstrelError('timeout', 'Late.'))
    .mockRejectedValueOnce(down)
    .mockResolvedValueOnce('alreadyRedeemed')
    .mockResolvedValueOnce('puzzling');
  const checkAccount = vi.fn(async () => ({ state: 'ok' }));
  const codex = () => ({ consumeReset, checkAccount, dispose() {} }) as unknown as Engine;
  services.engines = new EngineRegistry({ codex });
  await expect(use('plan', 'a')).rejects.toBe(down);
  await expect(use('plan', 'b')).rejects.toMatchObject({ code: 'unknown_effect' });
  await expect(use('plan', 'c')).rejects.toBe(down);
  expect(await callMethod(services, 'accounts.useReset', { id: 'plan' })).toEqual({ outcome: 'alreadyRedeemed' });
  expect(checkAccount).toHaveBeenCalled();
  await expect(use('plan', 'e')).rejects.toMatchObject({ code: 'internal' });

  const keys = consumeReset.mock.calls.map(([, key]) => key);
  expect(keys.map((key) => keys.indexOf(key))).toEqual([0, 1, 1, 1, 4]);
  expect(consumeReset.mock.calls.map(([, , credit]) => credit)).toEqual(['a', 'b', 'b', 'b', 'e']);
});
