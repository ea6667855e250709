import { expect, test } from 'vitest';
import { danasCompany } from '../../../../tests/support/test-company.ts';
import { mailbox, playedCompany } from '../../../connectors/played-apps.test-support.ts';
import { anAccount } from '../../../models/accounts/account.test-support.ts';
import { TurnReader } from '../../../turns/reader/turn-reader.ts';
import { noteColleagues } from '../../../visibility/colleague-turn.ts';
import { ownerReads } from '../../../visibility/readers.ts';
import type { Reach } from '../reach.ts';
import { detectPosixShell } from './detect-posix-shell.ts';
import { environmentSection } from './environment-section.ts';
import { liveEnvironment } from './live-environment.ts';

test('the environment speaks only of what the agent can reach', async () => {
  const { services } = await danasCompany();
  const text = (tools: string[], more: Partial<Reach> = {}, platform: NodeJS.Platform = 'linux') => {
    const os = { platform, version: '', release: '10', hostName: 'pc' };
    return environmentSection(services, { specs: [], tools: new Set(tools), caps: {}, ...more }, ownerReads, os);
  };
  expect(text(['browser.show'])).not.toMatch(/own files|Data folder|Deleting|Web:|Screen:|Shells here|knowledge/);
  expect(text(['files.search', 'web.fetch', 'computer.click'])).toMatch(
    /then this folder\.\nData folder: .*\nWeb: web.fetch reads a page whose address I know\.\nScreen: computer\.\* operates/s,
  );
  services.settings.update({ security: { mode: 'secure' } });
  expect(text(['files.search'])).toMatch(/own files: .* and its folders\.\n/);
  expect(text(['web.search'], { caps: { ownTools: 'asks' }, ownSearch: 'web_search' })).toMatch(
    /and its folders\.\n.*Web: web_search \(my engine's own search\) finds current pages\./s,
  );

  services.posixShell.last = () => ({ kind: 'wsl', gitBash: 'blocked', distro: 'Debian' });
  expect(text(['shell.exec'], {}, 'win32')).toMatch(
    /This PC: Windows \(10\).*shell\.exec sets it; .*Smart App Control.*`wsl\.exe -d Debian -e bash/s,
  );
});

test('in a turn for others the environment speaks of the browser that it has there', async () => {
  const { services, mara, ann } = await danasCompany();
  Object.assign(services.host, { sideBrowser: true });
  const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message' });
  const text = () =>
    environmentSection(
      services,
      { specs: [], tools: new Set(['browser.open', 'computer.click']), caps: {} },
      new TurnReader(services, mara, runId),
    );
  expect(text()).toMatch(/can watch and take over.*\nBrowser, where: chat.*; global.*; own: my own browser/s);
  noteColleagues(services, runId, [ann]);
  expect(text()).toMatch(/a browser apart.*nobody can watch/);
  expect(text()).not.toMatch(/take over|logins|global:|chrome/);
});

test('the live section counts the usable accounts, and names a full disk and who must sign in', async () => {
  const { services, mara } = await danasCompany();
  const accounts = [
    anAccount({ id: 'a', provider: 'codex' }),
    anAccount({ id: 'b', provider: 'codex' }),
    anAccount({ id: 'c', provider: 'openai', enabled: false }),
    anAccount({ id: 'd', provider: 'claude', auth: 'cli', label: 'Work · dana@example.com', state: 'needs_login' }),
    anAccount({ id: 'e', provider: 'openai', label: 'Shop', state: 'needs_login' }),
  ];
  services.accounts.list = () => accounts;
  const lines = (gib: number, ...tools: string[]) =>
    liveEnvironment(services, services.agents.require(mara), new Set(tools), ownerReads, () => gib * 2 ** 30)
      .split('\n')
      .slice(2);
  expect(lines(5.3)).toEqual([
    'Engines connected in this Tamsel system: Codex (2 accounts).',
    'Accounts needing sign-in: Work (claude). Refused keys: Shop – the person enters others in Settings › Models.',
  ]);
  expect(lines(1.96, 'accounts.sign_in').join('\n')).toMatch(
    /only 1\.9 GB free.*Work \(claude, d\) – accounts\.sign_in starts/s,
  );
});

test('each mailbox has its name', async () => {
  const { services, mara } = await playedCompany({ mail: { 'anna@x.de': mailbox, Shop: mailbox } });
  await services.apps.idle();
  const tools = new Set(services.apps.usable().map((id) => `app.${id}.add`));
  expect(liveEnvironment(services, services.agents.require(mara), tools, ownerReads)).toMatch(
    /Connected apps: Mailbox anna@x\.de \(app\..*\), Mailbox Shop \(app\.shop\.\*\)/,
  );
});

const gitBash = 'C:\\Git\\bin\\bash.exe';
const wsl = 'C:\\Windows\\System32\\wsl.exe';

test.each([
  [[gitBash], 0, { kind: 'git-bash', gitBash: 'ok', command: [gitBash] }],
  [[gitBash, wsl], 0xc0e90002 | 0, { kind: 'wsl', gitBash: 'blocked', distro: 'Debian' }],
  [[gitBash], 1, { kind: 'none', gitBash: 'failed' }],
  [['C:\\Windows\\cmd\\git.exe', 'C:\\Windows\\bin\\bash.exe'], 0, { kind: 'none', gitBash: 'missing' }],
])('with %j and exit code %d, bash is %j', async (files, code, expected) => {
  const found = await detectPosixShell({
    platform: 'win32',
    env: { Path: 'c:\\windows\\cmd; "C:\\Git\\cmd"' },
    exists: (path) => [...files, 'C:\\Git\\cmd\\git.exe'].some((file) => file.toLowerCase() === path.toLowerCase()),
    run: async (file) => ({
      code: file === wsl ? 0 : code,
      output: Buffer.from('docker-desktop\r\nDebian\r\n', 'utf16le'),
    }),
  });
  expect(found).toMatchObject(expected);
});
