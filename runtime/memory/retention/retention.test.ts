import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AppToken } from '../../../common/app-token.ts';
import type { Account } from '../../../common/records/account.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { writeRuntimeJson } from '../../../machine/companies/runtime-json.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { personToken, testServer } from '../../../tests/support/test-server.ts';
import { reclaimNamespace } from '../../media/clean-up/reclaim-queue.ts';
import { lockCompany } from '../../start/lock-company.ts';
import { colleaguesBehind, noteColleagues } from '../../visibility/colleague-turn.ts';
import { rememberingCompany } from '../memory.test-support.ts';

test('old traces and versions go once the person says so, and then once a day', async () => {
  const { services, knowledge, note, ben } = await rememberingCompany();
  const { runs, clock, settings, kv } = services;
  const run = async (ends = true) => {
    const { id } = runs.start({ agentId: ben, trigger: 'message' });
    for (const effectStatus of ['none', 'unknown'] as const)
      runs.item(id, { kind: 'tool_call', data: {}, effectStatus });
    if (ends) runs.end(id, { status: 'done' });
    await nextRound();
    return id;
  };
  const left = (...ids: string[]) => ids.map((id) => runs.items(id).length);
  const ids = ['company', 'references/human'].map(
    (folder) => ['One', 'Two'].map((text) => note('Tone', text, { folder }))[0]!,
  );
  const [old, running] = [await run(), await run(false)];
  noteColleagues(services, old, ['per_ann00000']);
  const output = await services.files.put(Buffer.from('A long output'), 'output.txt', 'text/plain');
  runs.updateItem(runs.items(old)[0]!.id, { data: { outputBlob: output!.id } });
  clock.advance(1.5 * dayMs);
  const newer = await run();
  clock.advance(29 * dayMs);
  expect(kv.get('privacy', 'purged')).toBeUndefined();

  settings.update({ lifecycle: { retention: { traceDays: 30, historyDays: 7 } } });
  while (kv.get('privacy', 'purged') === undefined) await nextRound();
  expect(left(old, running, newer)).toEqual([2, 2, 2]);
  // What the turn began may still run, and never with the owner's rights.
  expect(colleaguesBehind(services, old)).toEqual(['per_ann00000']);
  expect(kv.has(reclaimNamespace, output!.id)).toBe(true);
  expect(ids.map((id) => knowledge.history(id).length)).toEqual([1, 2]);
  const passedAt = clock.now();
  clock.advance(dayMs - 1);
  await run();
  expect(kv.get('privacy', 'purged')).toBe(passedAt);
  clock.advance(2);
  await run();
  expect(left(newer)).toEqual([1]);

  // The clock is a year ahead for an hour.
  const latest = await run();
  clock.advance(365 * dayMs);
  await run();
  clock.advance(-365 * dayMs);
  await run();
  expect(left(latest)).toEqual([2]);
  // A PC that was off for so long deletes a day later.
  for (const days of [365, 1]) {
    clock.advance(days * dayMs);
    await run();
  }
  expect(left(latest)).toEqual([1]);
});

test('only the histories of an idle account in the app’s own folder are purged', async () => {
  const purgeHistories = vi.fn(async () => ({ purged: true }));
  const { services, ben } = await rememberingCompany();
  const { accounts, paths, runs, db, engines } = services;
  vi.spyOn(engines, 'get').mockReturnValue(Object.assign(Object.create(engines.get('fake')), { purgeHistories }));
  const account = (fields: Partial<Account>) =>
    accounts.save(accounts.blank('claude', { label: 'Max', home: join(paths.accounts, 'one'), ...fields })).id;
  const purge = (accountId: string) =>
    callMethod(services, 'privacy.purgeProviderHistory', { accountId, confirm: true });
  for (const fields of [{ detected: true }, { home: paths.accounts }, { home: join(paths.accounts, '..', 'own') }]) {
    await expect(purge(account(fields))).rejects.toThrow('Only Claude Code accounts');
  }
  const accountId = account({});
  insertRows(
    db,
    'engine_sessions',
    ...[accountId, 'acc_other'].map((id) => ({ agent_id: ben, conversation_id: id, engine: 'claude', account_id: id })),
  );
  const { id } = runs.start({ agentId: ben, trigger: 'message', accountId });
  await expect(purge(accountId)).rejects.toThrow('A turn of this account is running.');
  expect(purgeHistories).not.toHaveBeenCalled();
  runs.end(id, { status: 'done' });
  expect(await purge(accountId)).toEqual({ accountId, label: 'Max', purged: true, renewed: 1 });
});

test('histories stay while another company on this PC works with the same sign-in', async () => {
  const [{ services }, other] = [await rememberingCompany(), await testCompany()];
  const purgeHistories = vi.fn(async () => ({ purged: true }));
  const { accounts, paths, engines, host } = services;
  vi.spyOn(engines, 'get').mockReturnValue(Object.assign(Object.create(engines.get('fake')), { purgeHistories }));
  const home = join(paths.accounts, 'one');
  const { id: accountId } = accounts.save(accounts.blank('claude', { label: 'Max', home }));
  const purge = () => callMethod(services, 'privacy.purgeProviderHistory', { accountId, confirm: true });

  const { port } = await testServer(other.services);
  const dir = tempFolder();
  symlinkSync(other.services.paths.data, join(dir, 'company-2'));
  host.app.companies = { dir, first: paths.data };
  host.app.dataDir = paths.data;
  writeRuntimeJson(other.services.paths.data, port, personToken as AppToken);
  const lock = lockCompany(other.services.paths.data);
  onTestFinished(() => lock.close());
  const works = vi.spyOn(other.services.turns, 'activity');
  works.mockReturnValue([{ agentId: other.mara, runId: 'run_1', startedAt: 0, engine: 'claude' }] as never);
  other.services.accounts.save(other.services.accounts.blank('claude', { label: 'Ours', home: `${home}-else` }));
  expect(await purge()).toMatchObject({ purged: true });
  other.services.accounts.save(other.services.accounts.blank('claude', { label: 'Ours', home }));
  await expect(purge()).rejects.toThrow('another company on this PC, has Max too');
  works.mockImplementation(() => expect.fail('busy'));
  await expect(purge()).rejects.toThrow('may be at work with it');
  works.mockReturnValue([]);
  expect(await purge()).toMatchObject({ purged: true });
  expect(purgeHistories).toHaveBeenCalledTimes(2);
});
