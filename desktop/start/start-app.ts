import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { DesktopFacts } from '../../common/desktop/port-messages.ts';
import { errorText } from '../../common/errors.ts';
import { secondMs } from '../../common/time/durations.ts';
import { appVersion } from '../../common/version.ts';
import type { Shell } from '../platform/shell.ts';
import { DesktopLog } from '../runtime/log/desktop-log.ts';
import { type Desktop, startDesktop } from '../start-desktop.ts';
import { AppCommand } from './app-command.ts';
import { checkDataFolder, type FolderFacts } from './data-folder/check-data-folder.ts';
import { type Redeemed, redeemRepairTicket } from './data-folder/redeem-ticket.ts';
import { RepairActions } from './data-folder/repair-actions.ts';
import { type LaunchWords, readLaunchWords, words } from './launch/launch-words.ts';
import { RunStateFile } from './launch/run-state.ts';
import { SingleInstance } from './launch/single-instance.ts';
import { type StartPlace, startPlace } from './launch/start-place.ts';
import { type Launch, takeLaunch } from './launch/take-launch.ts';
import { showStartNotice } from './start-notices.ts';
import { systemLanguages } from './system-languages.ts';

interface AppStart {
  args: string[];
  env: NodeJS.ProcessEnv;
  /** The folder of the built app, and its entry. */
  appDir: string;
  script: string;
  openShell(dataDir: string): Promise<Shell>;
}

const noticeMs = 5 * secondMs;

/** Decides whether this process becomes the company's app, and starts it. Otherwise the process ends. */
export async function startApp(start: AppStart): Promise<void> {
  const given = readLaunchWords(start.args);
  const place = startPlace(given, { platform: process.platform, env: start.env, home: homedir() });
  if (!place) return;
  const { dataDir, company } = place;
  const repaired = prepareFolder(start, given, place);

  const instance = await SingleInstance.take(dataDir, { background: given.background });
  if (!instance) return;
  const launch = takeLaunch(dataDir, given);
  const command = appCommand(start, given);
  if (launch.handoff) {
    instance.release();
    const restarted = launch.notice === 'restarted' ? [words.restarted] : [];
    await command.start(company, words.background, ...restarted).catch(() => {});
    return;
  }
  if (!launch.start) {
    instance.release();
    if (launch.notice) await onlyNotify(start, dataDir, launch.notice);
    return;
  }
  await runApp({ start, given, place, launch, instance, command, repaired });
}

/** Before anybody has the folder open. */
function prepareFolder(
  { env }: AppStart,
  { ticket }: LaunchWords,
  { dataDir, testData }: StartPlace,
): Redeemed | undefined {
  const log = new DesktopLog({ dir: join(dataDir, 'logs'), echo: false });
  const facts: FolderFacts = { dataDir, version: appVersion, note: (line) => log.line(line) };
  try {
    if (ticket !== undefined) return redeemRepairTicket(facts, ticket);
    if (!testData || env.OSTREL_TEST_KEEP_PROFILE !== '1') checkDataFolder(facts);
    return undefined;
  } finally {
    log.close();
  }
}

function appCommand({ script, env }: AppStart, { data }: LaunchWords): AppCommand {
  return new AppCommand({ execPath: process.execPath, script, appImage: env.APPIMAGE, data });
}

async function onlyNotify({ openShell }: AppStart, dataDir: string, kind: 'restarted' | 'capped'): Promise<void> {
  const shell = await openShell(dataDir);
  showStartNotice(shell.services.notices, kind);
  await new Promise((resolve) => setTimeout(resolve, noticeMs));
  await shell.close();
}

interface Run {
  start: AppStart;
  given: LaunchWords;
  place: StartPlace;
  launch: Launch;
  instance: SingleInstance;
  command: AppCommand;
  repaired?: Redeemed;
}

async function runApp({ start, given, place, launch, instance, command, repaired }: Run): Promise<void> {
  const { env, appDir } = start;
  const { dataDir, company, companies } = place;
  const runState = new RunStateFile(dataDir);
  const exit = (code: number) => {
    instance.release();
    process.exit(code);
  };
  const shell = await start.openShell(dataDir);
  let desktop: Desktop | undefined;
  const quit = () => void desktop?.quit();
  const app: DesktopFacts = {
    version: appVersion,
    // An installed app brings the program that runs it.
    packaged: Boolean(env.APPIMAGE) || dirname(process.execPath) === dirname(resolve(appDir)),
    dataDir,
    executable: command.program,
    pid: process.pid,
    companies,
    start: given.start,
  };
  const repair = new RepairActions({
    dataDir,
    version: appVersion,
    company,
    command,
    downloads: place.testData ? `${place.testData}-downloads` : join(homedir(), 'Downloads'),
    quit,
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      // The system ends its programs with the others when the person signs out.
      if (signal !== 'SIGINT') runState.quit('system');
      quit();
    });
  }
  try {
    desktop = await startDesktop({
      shell,
      appDir,
      app,
      company,
      background: given.background,
      env,
      languages: systemLanguages(env),
      again: { program: command.program, args: command.args(company) },
      operations: { repair },
      recordQuit: (by) => runState.quit(by),
      exit,
    });
  } catch (error) {
    const message = errorText(error) || 'Unknown error.';
    process.stderr.write(`Could not start: ${message}\n`);
    await shell.services.dialogs.ask({ title: 'Could not start', message, buttons: ['OK'], cancel: 0 }).catch(() => 0);
    return exit(1);
  }
  const { show } = desktop;
  instance.onOtherStart(({ background }) => void (background || show()));
  if (repaired?.kind === 'failed' && !repaired.told) await tellFailedRepair(shell, repaired);
  const notice = launch.notice ?? (given.restarted ? 'restarted' : undefined);
  if (notice) showStartNotice(shell.services.notices, notice, () => void show());
}

async function tellFailedRepair(shell: Shell, { restore, message }: { restore?: true; message: string }) {
  const failed = restore ? 'Could not bring back your old data' : 'Could not start fresh';
  const question = { title: 'Tamsel', message: failed, detail: message, buttons: ['OK'], cancel: 0 };
  await shell.services.dialogs.ask(question).catch(() => {});
}
