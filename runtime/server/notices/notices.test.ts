import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { callMethod } from '../../../tests/support/call-method.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { openCompany } from '../../start/open-company.ts';
import { installBuild } from '../../storage/installs/install-build.ts';
import { type InstallRecord, readInstall } from '../../storage/installs/install-record.ts';
import { dropInstall } from './install-follow-up.ts';
import { readStartNotice, storeStartNotice } from './start-notice.ts';
import { releaseSections, sendUpdateNote } from './update-note.ts';

const ended = (code: number) => `installer ended (exit code 7)\ninstaller ended (exit code ${code})\nbye\n\n`;

interface Before {
  version?: string;
  install?: Partial<InstallRecord>;
  log?: string;
  interrupted?: number;
}

test.for<[Before, string | undefined]>([
  [{}, undefined],
  [{ version: '0.9.0', interrupted: 3 }, 'Updated to 1.0.0 · 1 task continued'],
  [{ version: '1.0.0', interrupted: 3 }, 'Restarted after an interruption · 1 task continued'],
  [{ install: { from: '0.9.0' } }, 'Updated to 1.0.0 · 1 task continued'],
  [{ install: { to: '1.1.0', pid: process.pid } }, undefined],
  [{ install: { to: '1.1.0' }, log: ended(0) }, 'The update to 1.1.0 did not install · still on 1.0.0'],
  [{ install: {}, log: ended(0) }, 'Reinstalled 1.0.0 · 1 task continued'],
  [{ install: {}, log: '2026-12-27 17:30:00 replaced; new version starts\n' }, 'Reinstalled 1.0.0 · 1 task continued'],
  [{ install: { at: 9e15 }, log: ended(0) }, 'The update did not install · still on 1.0.0'],
  [
    {
      install: {},
      log: `${ended(0)}helper started; waiting\nthe installer is missing; update left for the next try\n`,
    },
    'The update did not install · still on 1.0.0',
  ],
  [
    { install: { to: '1.1.0' }, log: 'x'.repeat(9000) + ended(1073751882) },
    'The update to 1.1.0 did not install: Windows Smart App Control blocked its setup (Tamsel is not code-signed yet) · still on 1.0.0',
  ],
])('the notice of a start, shown once: %#', async ([{ version, install, log, interrupted = 0 }, text]) => {
  const services = await testServices();
  if (version) services.kv.set('system', 'version', version, 0);
  if (install) services.kv.set('system', 'install', { from: '1.0.0', pid: 1, at: 0, ...install }, 0);
  if (log) writeFileSync(join(services.paths.logs, 'update-helper.log'), log);

  storeStartNotice(services, '1.0.0', interrupted, 1);
  const notice = readStartNotice(services);
  expect([notice?.text, notice?.failed]).toEqual([text, text?.includes('did not') || undefined]);
  expect(readInstall(services)).toBeUndefined();
  storeStartNotice(services, '1.0.0', 0, 0);
  expect(readStartNotice(services)).toBeUndefined();
});

test.for<[string | undefined, string, string[]]>([
  ['0.3.40', '0.3.44', ['0.3.44', 'v0.3.44-rc.10', '0.3.44-rc.9', '0.3.41']],
  ['0.3.44-rc.9', '0.3.100', ['0.3.45', '0.3.44', 'v0.3.44-rc.10']],
  ['nightly', '0.3.44', ['0.3.44']],
  ['0.3.45', '0.3.44', []],
])('the release notes from %s to %s', ([previous, version, expected]) => {
  const versions = ['0.3.41', '0.3.45', '0.3.44-rc.9', '0.3.44', 'later', 'v0.3.44-rc.10', '0.3.40'];
  const notes = `# Notes\n${versions.map((each) => `## ${each}\n### More\n\n`).join('')}`;
  expect(releaseSections(notes, previous, version)).toEqual(expected.map((each) => `## ${each}\n### More`));
});

test('the update note goes to the manager of a company that is set up, on the PC the manager runs on', async () => {
  const { services, mara } = await testCompany();
  services.kv.set('system', 'version', '0.3.0', 0);
  expect(sendUpdateNote(services, '9.0.0')).toBe(false);
  services.settings.update({ onboarding: { step: 'done' }, profile: { name: 'Ada' } });
  expect(sendUpdateNote(services, '9.0.0')).toBe(true);
  expect(services.wakes.list(mara)).toMatchObject([
    {
      reason: 'event',
      note: expect.stringMatching(/^Tamsel on this PC moved from 0.3.0 to 9.0.0\. .*only Ada.*\n\n## /s),
    },
  ]);
  services.db.run("UPDATE agents SET device_id = 'dev_other'");
  expect(sendUpdateNote(services, '9.0.0')).toBe(false);
});

function installer(named = 'Setup 2.exe'): string {
  const folder = tempFolder();
  writeFileSync(join(folder, 'latest-linux.yml'), `version: 2.0.0\r\nfiles:\r\n  - path: x\r\npath: '${named}'\r\n`);
  writeFileSync(join(folder, 'Setup 2.exe'), '');
  return join(folder, 'Setup 2.exe');
}

test('system.install hands a real installer to the desktop, and keeps no record of one that failed', async () => {
  const services = await testServices();
  const install = (path: string) => callMethod(services, 'system.install', { installer: path });
  for (const path of ['package.json', tempFolder()])
    await expect(install(path)).rejects.toThrow(`No installer at ${path}.`);
  expect(await install(installer('Other.exe'))).toEqual({ ok: true, from: '1.0.0' });
  const path = installer();
  expect(await install(path)).toEqual({ ok: true, from: '1.0.0', to: '2.0.0' });
  expect(services.host.requests.at(-1)).toEqual(['install', path]);

  vi.spyOn(services.host, 'install').mockRejectedValue(new Error('refused'));
  await expect(install(path)).rejects.toThrow('refused');
  expect(readInstall(services)).toBeUndefined();
});

test.for<[string | undefined, string]>([
  [undefined, 'At 09:02 Tamsel still runs 1.0.0 – the install I started at 09:00 did not start. It is a .deb.'],
  ['2.0.0', 'Tamsel started again at 09:02 on 2.0.0 – the install I started at 09:00 landed.'],
  [
    '1.0.0',
    'Tamsel started again at 09:02, still on 1.0.0 – the install I started at 09:00 did not land; update-helper.log ends with: bye.',
  ],
])('an agent hears what became of its install, with the app back on %s', async ([version, note]) => {
  const { services, ben, chat } = await testCompany();
  services.settings.update({ profile: { timezone: 'UTC' } });
  // Its turn may have had no chat.
  const conversationId = version && chat([ben]);
  await installBuild(services, installer(), { agentId: ben, runId: 'r', conversationId, taskId: 'gone' });
  writeFileSync(join(services.paths.logs, 'update-helper.log'), ended(1));
  services.clock.advance(120_000);

  if (version) {
    Object.assign(services.host.app, { version, pid: 1 });
    openCompany(services, { version, fakeEngine: true, leftOpen: { runIds: [] }, onStop: (stop) => stop() });
  } else dropInstall(services, 'It is a .deb.');
  const wakes = services.wakes.list(ben);
  expect(wakes).toMatchObject([{ reason: 'retry', note }]);
  expect([wakes[0]?.conversationId, wakes[0]?.taskId, readInstall(services)]).toEqual([
    conversationId,
    undefined,
    undefined,
  ]);
});
