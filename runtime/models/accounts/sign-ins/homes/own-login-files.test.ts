import { existsSync, mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { noteOpened } from '../../../../../machine/companies/opened-companies.ts';
import { writeFileAtomic } from '../../../../../machine/files/write-file-atomic.ts';
import { tempFolder } from '../../../../../tests/support/temp-folder.ts';
import { testServices } from '../../../../../tests/support/test-services.ts';
import type { Services } from '../../../../services.ts';
import { databaseFile } from '../../../../storage/data-paths.ts';
import { Database } from '../../../../storage/database.ts';
import { removeLeftLogins } from './own-login-files.ts';

const login = { email: 'sam@example.com', who: 'bakery' };

/** A company whose account has its login in that home. */
function company(folder: string, home: string): string {
  mkdirSync(folder, { recursive: true });
  const db = new Database(databaseFile({ data: folder }));
  db.run('CREATE TABLE accounts (provider TEXT, auth TEXT, home TEXT)');
  db.run("INSERT INTO accounts VALUES ('codex', 'cli', ?)", [home]);
  db.close();
  return folder;
}

type Uses = (home: string, services: Services) => unknown;
const uses: Record<string, Uses> = {
  'a company that was begun in a folder of its own': (home, { outside }) => {
    const folder = company(tempFolder(), home);
    vi.stubEnv('TMPDIR', '/elsewhere');
    noteOpened(folder, { ...outside, platform: process.platform });
    vi.unstubAllEnvs();
  },
  'a company whose disk is not connected': (_, { outside }) =>
    noteOpened('/not/connected', { ...outside, platform: process.platform }),
  'a company that was brought here, and has not been opened since': (_, { host, paths }) => {
    const dir = tempFolder();
    company(join(dir, 'company-2'), '/Users/sam/old/logins/codex/acc_former');
    Object.assign(host.app, { companies: { first: paths.data, dir } });
  },
  'an account here that knows it by another path': (home, { accounts }) => {
    const link = join(tempFolder(), 'link');
    symlinkSync(dirname(home), link);
    accounts.save({ ...accounts.blank('codex', { auth: 'cli' }), home: join(link, 'acc_former') });
  },
  'the person’s own Codex': (home, { outside }) => {
    rmSync(join(outside.home, '.codex'), { recursive: true, force: true });
    symlinkSync(home, join(outside.home, '.codex'));
  },
};

/** Says whether the login of a removed account is still there, once the person has signed it out. */
async function stays(use?: Uses, madeHere = true): Promise<boolean> {
  const services = await testServices();
  const { accounts, paths } = services;
  const home = join(paths.accounts, 'codex', 'acc_former');
  const id_token = `x.${Buffer.from(JSON.stringify({ email: login.email })).toString('base64url')}.x`;
  writeFileAtomic(join(home, 'auth.json'), JSON.stringify({ tokens: { id_token, account_id: login.who } }));
  if (madeHere) {
    accounts.save({ ...accounts.blank('codex', { auth: 'cli' }), id: 'acc_former', home });
    await accounts.remove('acc_former');
  }
  use?.(home, services);
  removeLeftLogins(accounts, 'codex', login);
  return existsSync(join(home, 'auth.json'));
}

test('a signed-out login goes from the homes that this company gave up, and from no other', async () => {
  expect(await stays()).toBe(false);
  expect(await stays(undefined, false)).toBe(true);
});

test.each(Object.entries(uses))('a login stays while it is used by %s', async (_, use) => {
  expect(await stays(use)).toBe(true);
});
