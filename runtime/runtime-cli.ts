// The headless entry. Its one line of output, `{"port", "token"}`, tells a parent process where to call.

import { homedir } from 'node:os';
import { givenToken } from '../common/app-token.ts';
import { appVersion } from '../common/version.ts';
import { newToken } from '../machine/companies/new-token.ts';
import { lossOfCompany, lostCompanyText } from '../machine/companies/opened-companies.ts';
import { notStartedText } from '../machine/files/disk-problem.ts';
import { outsideOf } from './outside/outside.ts';
import { type CommandLine, readCommandLine, usage } from './start/command-line.ts';
import { lockCompany } from './start/lock-company.ts';
import { startOrRestore } from './start/start-or-restore.ts';
import { databaseFile } from './storage/data-paths.ts';
import { HeadlessHost } from './storage/host/headless-host.ts';

export async function runHeadless(installDir: string): Promise<void> {
  const given = readCommandLine(process.argv.slice(2), process.env, installDir);
  if (!given) {
    const isAsked = process.argv.includes('--help');
    console[isAsked ? 'log' : 'error'](usage);
    process.exit(isAsked ? 0 : 2);
  }
  await runCompany(given).catch((cause: unknown) => {
    throw new Error(notStartedText(cause, databaseFile({ data: given.dataDir })), { cause });
  });
}

async function runCompany(given: CommandLine): Promise<void> {
  const outside = outsideOf(process.env, homedir());
  // Whoever has removed the folder, and starts this again, wants a new company.
  const isLost = lossOfCompany(given.dataDir, { ...outside, platform: process.platform }) === 'disconnected';
  if (isLost) throw new Error(lostCompanyText(given.dataDir));

  const lock = lockCompany(given.dataDir);
  process.once('exit', () => lock.close());

  // Whoever started it may be gone: a notice that nobody reads must not end the runtime.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  const host = new HeadlessHost({
    ...given,
    version: appVersion,
    onNotify: ({ title, body }) => console.error(`[notify] ${title}: ${body}`),
  });
  const launchToken = givenToken(process.env.OSTREL_TOKEN ?? '') || newToken('runtime');
  const personToken = newToken('runtime');
  const runtime = await startOrRestore({ ...given, host, outside, version: appVersion, launchToken, personToken });

  // Before the line goes out: whoever reads it may stop the runtime at once.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    process.on(signal, () => void runtime.shutdown('signal').finally(() => process.exit(0)));
  }
  console.log(JSON.stringify({ port: runtime.port, token: personToken }));
}
