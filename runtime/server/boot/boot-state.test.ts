import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { RepairCode } from '../../../common/records/repair-state.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { IdentityKeyUnavailable } from '../../devices/identity-key-unavailable.ts';
import { currentSchema } from '../../storage/data-file/schema-version.ts';
import { UpgradeError } from '../../storage/data-file/upgrade-error.ts';
import { BootState } from './boot-state.ts';

const version = '1.0.0';

function bootState() {
  const folder = tempFolder();
  const clock = new ManualClock();
  return { boot: new BootState(folder, clock), file: join(folder, 'boot.json'), clock, at: clock.now() };
}

test('the fourth start after three that died is pinned, until it is cleared or a new version comes', () => {
  const { boot, file, clock, at } = bootState();
  for (const attempt of [1, 2, 3]) {
    expect(boot.begin(version)).toEqual({ attempt });
    if (attempt === 2) boot.failed(new Error('no port for ada@example.com\n  at listen'), version);
    else boot.up();
  }
  const problem = {
    code: 'crash_loop',
    version,
    attempts: 3,
    detail: expect.stringMatching(/^no port for [^@\n]+$/),
    at,
  };
  expect(boot.begin(version)).toEqual({ attempt: 3, problem });

  const pinned = readFileSync(file, 'utf8');
  clock.advance(1);
  boot.stable();
  expect(boot.begin(version)).toEqual({ attempt: 3, problem });
  expect(readFileSync(file, 'utf8')).toBe(pinned);
  expect([boot.problem(version), boot.problem('1.0.1')]).toEqual([problem, undefined]);

  boot.clearRepair();
  expect(boot.begin(version)).toEqual({ attempt: 1 });
  writeFileSync(file, pinned);
  expect(boot.begin('1.0.1')).toEqual({ attempt: 1 });
});

test('the third failure in a row pins at once, and a clean end starts the count afresh', () => {
  const { boot } = bootState();
  const failingStart = () => boot.begin(version) && boot.failed('broken', version)?.code;
  for (const end of ['stable', 'stopped'] as const) {
    expect([failingStart(), failingStart()]).toEqual([undefined, undefined]);
    boot[end]();
    expect(boot.read()).not.toHaveProperty('lastError');
  }
  expect([failingStart(), failingStart(), failingStart()]).toEqual([undefined, undefined, 'crash_loop']);
});

test.for<[unknown, object]>([
  [
    new UpgradeError('schema_newer', 'Too new.', { dataSchema: 200 }),
    { code: 'schema_newer', detail: 'Too new.', dataSchema: 200, appSchema: currentSchema },
  ],
  [
    {
      name: 'UpgradeError',
      stage: 'migration_failed',
      message: 'Elsewhere.',
      appSchema: currentSchema,
      legacyFolder: true,
    },
    { code: 'migration_failed', detail: 'Elsewhere.', appSchema: currentSchema, legacyFolder: true },
  ],
  [new IdentityKeyUnavailable(), { code: 'device_key_unavailable' }],
  [new IdentityKeyUnavailable({ isLost: true }), { code: 'device_key_unavailable', keyLost: true }],
  [
    new IdentityKeyUnavailable({ wrongHost: true }),
    { code: 'device_key_unavailable', detail: expect.stringContaining('different secure storage') },
  ],
])('a failure that no retry mends pins the first start: %#', ([error, expected]) => {
  const { boot, at } = bootState();
  boot.begin(version);
  expect(boot.failed(error, version)).toEqual({ ...expected, version, at });
  expect(boot.begin(version).problem).toEqual({ ...expected, version, at });
});

test.each<[string, RepairCode]>([
  ['ENOSPC', 'disk_full'],
  ['SQLITE_FULL', 'disk_full'],
  ['SQLITE_BUSY', 'data_locked'],
  ['SQLITE_IOERR_READ', 'disk_failed'],
])('a start that %s ends goes to repair, and the next one tries anew', (code, problem) => {
  const { boot } = bootState();
  for (const _ of [1, 2, 3, 4]) {
    expect(boot.begin(version)).toEqual({ attempt: 1 });
    expect(boot.failed(Object.assign(new Error('no'), { code }), version)?.code).toBe(problem);
  }
});

test('a disk that is too full for an update is told with what that needs', () => {
  const room = { needed: 2, free: 1 };
  const { boot } = bootState();
  boot.begin(version);
  expect(boot.failed(new UpgradeError('disk_full', 'Too full.', { room }), version)).toMatchObject({ room });
});

test('a damaged record is none, and a folder that cannot be written fails no start', () => {
  const { boot, file } = bootState();
  writeFileSync(file, '{"version":"1.0.0","attempts":"3","phase":"up"}');
  expect(boot.begin(version)).toEqual({ attempt: 1 });
  expect(new BootState(join(file, 'inside-a-file')).begin(version)).toEqual({ attempt: 1 });
});
