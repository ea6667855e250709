import { copyFileSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { gibibyte, mebibyte } from '../../common/sizes.ts';
import { checkDataFolder } from '../../desktop/start/data-folder/check-data-folder.ts';
import { FakeGitHub } from '../../fakes/fake-github.ts';
import { copiesDir, copyFiles } from '../../machine/companies/data-copies.ts';
import { writeCopyManifest } from '../../runtime/storage/data-file/copies/copy-manifests.ts';
import { currentSchema } from '../../runtime/storage/data-file/schema-version.ts';
import { databaseFile } from '../../runtime/storage/data-paths.ts';
import { seriousProblems, smallTouchTargets } from '../page/accessibility.ts';
import { screens } from '../page/browser.ts';
import { databaseAt } from '../support/database-at.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { desktopApp } from './desktop-app.ts';

/** A damaged data file with a good copy from before an update, and one that only a newer version can open. */
function damagedCompany(): string {
  const data = tempFolder();
  const live = databaseFile({ data });
  databaseAt(currentSchema, live).close();
  mkdirSync(copiesDir(data), { recursive: true });
  for (const [id, schema] of Object.entries({ '0.9.0': currentSchema, '2.0.0': currentSchema + 1 })) {
    copyFileSync(live, copyFiles(data, id).data);
    writeCopyManifest(data, { id, appVersion: id, schema, bytes: 1, createdAt: schema });
  }
  writeFileSync(live, 'no database'.repeat(1000));
  return data;
}

test.each(screens)('a damaged data file can be set aside: $name', async ({ screen }) => {
  const data = damagedCompany();
  const app = await desktopApp(data);
  const page = await app.openWindow(screen);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await page.getByRole('heading', { name: 'Your data can’t be read' }).waitFor();
  expect([...(await seriousProblems(page)), ...(screen.hasTouch ? await smallTouchTargets(page) : [])]).toEqual([]);
  await button('Start fresh').click();
  await page.getByRole('dialog').getByText(data).waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Start fresh' }).click();
  await page.getByText('Restarting Tamsel…').waitFor();
  expect(app.host.requests).toEqual([['repairFresh', undefined]]);
  expect(await button('Try again').isDisabled()).toBe(true);
});

test.each([
  ['damaged', (file: string) => writeFileSync(file, 'no database'.repeat(1000))],
  ['emptied', (file: string) => writeFileSync(file, '')],
  ['taken away', (file: string) => rmSync(file)],
])('whoever opens the app on a data file that was %s is offered the newest backup first', async (_, harm) => {
  const data = tempFolder();
  const app = await desktopApp(data);
  writeFileSync(join(data, 'theme.css'), ':root { --own: 1; }');
  await app.call('system.backup');
  await app.quit();
  rmSync(join(data, 'theme.css'));
  for (const ending of ['-wal', '-shm']) rmSync(databaseFile({ data }) + ending, { force: true });
  harm(databaseFile({ data }));
  expect(checkDataFolder({ dataDir: data, version: '1.0.0', note: () => {} })).toEqual({ kind: 'none' });

  const page = await (await desktopApp(data)).openWindow();
  await page.getByRole('heading', { name: 'Your data can’t be read' }).waitFor();
  const first = page.getByRole('main').getByRole('button').first();
  expect(await first.textContent()).toBe('Restore my newest backup');
  await first.click();
  await page.getByRole('dialog').getByRole('button', { name: 'Restore' }).click();
  await page.getByRole('navigation', { name: 'Main' }).waitFor();
  expect(readdirSync(data)).toContain('theme.css');
});

test('a backup that is gone when the next start wants it leaves the repair screen, which says why', async () => {
  const data = tempFolder();
  const before = await desktopApp(data);
  const { path } = await before.call('system.backup');
  await before.quit();
  writeFileSync(databaseFile({ data }), 'no database'.repeat(1000));

  const app = await desktopApp(data);
  const { restart } = app.host;
  app.host.restart = async () => {
    rmSync(path, { recursive: true });
    await restart?.();
  };
  const page = await app.openWindow();
  await page.getByRole('button', { name: 'Restore my newest backup' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Restore' }).click();
  await page.getByText(/^Not restored: \S/).waitFor();
});

test('data is exported, versions are found, and a copy brings the company back', async () => {
  const github = new FakeGitHub();
  onTestFinished(() => github.close());
  github.releases = [[{ tag_name: 'v1.1.0', assets: [] }]];
  const env = { TAMSEL_GITHUB_API: await github.listen(), TAMSEL_GITHUB_REPOSITORY: 'maker/app' };
  const app = await desktopApp(damagedCompany(), env);
  const page = await app.openWindow();
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();

  await press('Export my data');
  await page.getByText(`Saved to ${app.host.downloads}`).waitFor();
  expect(readdirSync(app.host.downloads)).toEqual([expect.stringMatching(/^Tamsel-data-.*\.zip$/)]);
  await press('Export diagnostics');
  await page.getByText(/^Saved to .*diagnostics-.*\.txt$/).waitFor();
  await press('Other version…');
  await page.getByText('Tamsel 1.1.0', { exact: true }).waitFor();
  await press('Release page of Tamsel 1.1.0');
  await page.getByText('Opened GitHub in your browser.').waitFor();
  expect(app.host.requests.map(([operation, subject]) => [operation, subject])).toEqual([
    ['openPath', expect.stringContaining('diagnostics-')],
    ['openExternal', expect.stringMatching(/\/maker\/app\/releases\/tag\/v1\.1\.0$/)],
  ]);

  await press('Try again');
  await page.getByText('Tamsel still can’t start. The data file is damaged.').waitFor();
  await page.getByText('One copy is from a newer version and cannot be opened here.').waitFor();
  await page.getByRole('button', { name: /^Restore: Before the update to 0\.9\.0/ }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Restore' }).click();
  await page.getByRole('navigation', { name: 'Main' }).waitFor();
});

test('a shut keyring leaves nothing to restore, and opens the app again', async () => {
  const problem = { code: 'keyring_locked', version: '1.0.0', at: 1 } as const;
  const app = await desktopApp(damagedCompany(), {}, problem);
  const page = await app.openWindow();
  const names = () => page.getByRole('button').allTextContents();
  await page.getByText(/unlock the same keyring/).waitFor();
  expect(await names()).toEqual(['Try again', 'More…']);
  await page.getByRole('button', { name: 'More…' }).click();
  expect((await names()).slice(2)).toEqual([
    'Other version…',
    'Export my data',
    'Start fresh – keep my old data',
    'Export diagnostics',
  ]);
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.getByText('Starting again…').waitFor();
  expect(app.host.requests).toEqual([['repairRelaunch']]);
});

test('a full disk offers to try again, and nothing in place of the data', async () => {
  const app = await desktopApp(
    damagedCompany(),
    {},
    {
      code: 'disk_full',
      version: '1.0.0',
      at: 1,
      room: { needed: 3.5 * gibibyte, free: 300 * mebibyte },
    },
  );
  const page = await app.openWindow();
  const names = () => page.getByRole('button').allTextContents();
  await page.getByRole('heading', { name: 'The disk is full' }).waitFor();
  await page.getByText('That needs 3.5 GB, and 300.0 MB are free.').waitFor();
  expect(await names()).toEqual(['Try again', 'More…']);
  await page.getByRole('button', { name: 'More…' }).click();
  expect((await names()).slice(2)).toEqual(['Export my data', 'Export diagnostics']);
});

test('a backup is made and restored with the PC’s own folder chooser and a restart', async () => {
  const data = tempFolder();
  const app = await desktopApp(data);
  const page = await app.openWindow();
  const backup = join(tempFolder(), 'backup');
  // The window's bridge is read as the page loads.
  await page.addInitScript((folder) => {
    Object.assign(globalThis.ostrel ?? {}, { files: { pickFolder: async () => folder } });
  }, backup);
  await page.goto(`${page.url().split('#')[0]}#/settings/about`);
  await page.reload();
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await press('Back up to…');
  await page.getByText(/^Saved /).waitFor();
  await page.getByRole('button', { name: 'Show in folder' }).first().click();
  await expect.poll(() => app.host.requests).toEqual([['openPath', backup, false]]);
  writeFileSync(join(data, 'theme.css'), ':root { --own: 1; }');
  await press('Choose…');
  await press('Restore');
  await page.getByRole('dialog').getByRole('button', { name: 'Restore' }).click();
  await press('Restart now');
  await page.getByText(/^Restored .* from /).waitFor();
  expect(readdirSync(data)).not.toContain('theme.css');
});
