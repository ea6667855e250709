import Sqlite from 'better-sqlite3';
import { expect, test, vi } from 'vitest';
import { callMethod } from '../../tests/support/call-method.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { type TestCompany, testCompany } from '../../tests/support/test-company.ts';
import type { Services } from '../services.ts';
import { addProbe } from '../tools/tools.test-support.ts';

/** Reads the data file as a power cut may leave it: all that came after the last wait for the disk is lost. */
function cutPower({ db }: Pick<Services, 'db'>) {
  const [toDisk, onDisk] = [db.toDisk.bind(db), db.onDisk.bind(db)];
  let left = db.raw.serialize();
  vi.spyOn(db, 'toDisk').mockImplementation(() => {
    toDisk();
    if (!db.inTransaction) left = db.raw.serialize();
  });
  vi.spyOn(db, 'onDisk').mockImplementation(async () => {
    await onDisk();
    left = db.raw.serialize();
  });
  return (sql: string) => {
    // A file without a write-ahead log.
    left.fill(1, 18, 20);
    return new Sqlite(left).prepare(sql).pluck().get();
  };
}

test.each<[string, (company: TestCompany) => unknown, sql: string]>([
  [
    'a stop of all work',
    ({ services }) => callMethod(services, 'work.stop'),
    "SELECT count(*) FROM kv WHERE ns = 'work' AND key = 'stop'",
  ],
  [
    'the end of somebody’s access',
    ({ services, ann }) => callMethod(services, 'people.revoke', { id: ann }),
    "SELECT count(*) FROM people WHERE status = 'revoked'",
  ],
  [
    'the Secure mode',
    ({ services }) => callMethod(services, 'settings.update', { security: { mode: 'secure' } }),
    "SELECT json_extract(value, '$.security.mode') = 'secure' FROM kv WHERE ns = 'settings.security'",
  ],
  [
    'a password',
    async ({ services }) => {
      await services.secrets.save({ label: 'Shop', kind: 'password', value: 'numbat-4711' });
      await services.secretFiles.reconcileAll();
    },
    "SELECT count(*) FROM secrets WHERE label = 'Shop'",
  ],
])('%s outlasts a power cut', async (_, act, sql) => {
  const company = await testCompany();
  const left = cutPower(company.services);
  await act(company);
  expect(left(sql)).toBe(1);
});

test('a step outside begins only once its record outlasts a power cut, or it would be taken twice', async () => {
  const { services, mara } = await testCompany();
  const left = cutPower(services);
  let recorded: unknown;
  addProbe(services, {
    describe: () => ({ summary: 'Pay', reversible: false, external: true }),
    run: () => (recorded = left("SELECT effect_status FROM run_items WHERE kind = 'tool_call'")),
  });
  const call = toolsOf(services, mara);
  await call('probe.run');
  expect(recorded).toBe('pending');

  recorded = 'not begun';
  vi.spyOn(services.runs, 'item').mockImplementation(() => {
    throw Object.assign(new Error(), { code: 'SQLITE_FULL' });
  });
  expect((await call('probe.run')).text).toContain('Not done: it could not be noted first');
  expect(recorded).toBe('not begun');
});

test('while a step outside waits for a busy disk, others go on, and a stop keeps it from beginning', async () => {
  const { services, mara } = await testCompany();
  const run = vi.fn();
  addProbe(services, { describe: () => ({ summary: 'Pay', reversible: false, external: true }), run });
  const call = toolsOf(services, mara);
  const held = vi.spyOn(services.db, 'toDisk');
  vi.spyOn(services.db, 'onDisk').mockImplementation(async () => call.stop());
  expect((await call('probe.run')).text).toContain('this call did not run');
  expect(run).not.toHaveBeenCalled();
  expect(held).not.toHaveBeenCalled();
});
