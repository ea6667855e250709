import { expect, test } from 'vitest';
import { testCompany } from '../../../tests/support/test-company.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { GivenRecords } from './given-records.ts';

test('a plan that went out in one version as taken back and as shared is known to be missing there', async () => {
  const { services } = await testCompany();
  const given = new GivenRecords(services);
  const pc = { device: 2 } as SyncPeer;
  const plan = { k: 'accounts', id: 'plan', at: 1 };
  const isGone = () => given.get(pc, plan)?.gone === true;
  given.note(pc, { ...plan, v: '1.1.7', s: null });
  given.note(pc, { ...plan, v: '1.1.7', s: { provider: 'codex' } });
  expect(isGone()).toBe(true);
  given.note(pc, { ...plan, v: '1.1.8', s: { provider: 'codex' } });
  expect(isGone()).toBe(false);
});
