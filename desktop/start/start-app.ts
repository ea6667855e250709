import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { secondMs } from '../../common/time/durations.ts';
import { appVersion } from '../../common/version.ts';
import { listCompanies } from '../../machine/companies/companies.ts';
import { notStartedText } from '../../machine/files/disk-problem.ts';
import type { Shell } from '../platform/shell.ts';
import { DesktopLog } from '../runtime/log/desktop-log.ts';
import { readReleaseInfo } from '../updates/release-info.ts';
import { AppCommand } from './app-command.ts';
import { askForLostCompany } from './companies/ask-for-lost-company.ts';
import { opensAtLogin, startPeers } from './companies/launcher-peers.ts';
import { isRemoved, takeBack } from './companies/removal-mark.ts';
import { checkDataFolder } from './data-folder/check-data-folder.ts';
import { dataFile } from './data-folder/data-schema.ts';
import { undoCutOffExchange } from './data-folder/exchange-folders.ts';
import { type Redeemed, redeemRepairTicket } from './data-folder/redeem-ticket.ts';
import { wakerOf } from './housekeeping.ts';
import type { StartNoticeKind } from './launch/decide-launch.ts';
import { type LaunchWords, readLaunchWords, words } from './launch/launch-words.ts';
import { readRunState } from './launch/run-state.ts';
import { SingleInstance } from './launch/single-instance.ts';
import { type StartPlace, startPlace } from './launch/start-place.ts';
import { bootTime, takeLaunch } from './launch/take-launch.ts';
import { sayNotStarted } from './say-not-started.ts';
import { showStartNotice } from './start-notices.ts';
import { findKeyName } from './storage-key/find-key-name.ts';
import { startWakeHelper } from './wake/start-wake-helper.ts';

export interface AppStart {
  args: string[];
  env: NodeJS.ProcessEnv;
  /** The folder of the built app, and its entry. */
  appDir: string;
  script: string;
  /** Where a person could see it, if this system can have several such places. */
  screen?: string;
  /** Whether a person could see the app now. */
  hasScreen(): Promise<boolean>;
  openShell(dataDir: string, log: (line: string) => void, wanted?: ShellWanted): Promise<Shell>;
}

interface ShellWanted {
  /** Under which the system keeps the storage key, where that is not the app's own name. */
  keyName?: string;
  /** As soon as the app is ready for it. */
  opensWindow?: boolean;
}

/** One start of the app, for one company. */
export interface Run {
  start: AppStart;
  given: LaunchWords;
  place: StartPlace;
  command: AppCommand;
  packaged: boolean;
  log(line: string): void;
}

const noticeMs = 5 * secondMs;

/** Decides whether this process becomes the company's app, and starts it. Otherwise the process ends. */
export async function startApp(start: AppStart): Promise<void> {
  const { args, env, appDir, script } = start;
  const given = readLaunchWords(args);
  const place = startPlace(given, { platform: process.platform, env, home: homedir() });
  if (!place) return;
  const { dataDir } = place;
  const run: Run = {
    start,
    given,
    place,
    command: new AppCommand({ execPath: process.execPath, script, appImage: env.APPIMAGE, data: given.data }),
    packaged: readReleaseInfo(appDir) !== undefined,
    log: (line) => logLine(dataDir, line),
  };
  try {
    if (isGone(run)) throw new Error(goneText(dataDir));
    if (await askForLostCompany(run)) await startCompany(run);
  } catch (error) {
    if (given.background) process.stderr.write(`Could not start: ${notStartedText(error, dataFile(dataDir))}\n`);
    else {
      process.exitCode = 1;
      await sayNotStarted(await start.openShell(dataDir, () => {}), error, dataDir);
    }
  }
}

/** Only the app itself makes companies, and a start by the system is for one that was there. */
function isGone({ given, place: { company, dataDir } }: Run): boolean {
  return !existsSync(dataDir) && (company !== null || given.launcher);
}

const goneText = (folder: string) =>
  `The folder of this company is not there: ${folder}. If it lies on another drive, connect that one and open Tamsel again.`;

async function startCompany(run: Run): Promise<void> {
  const { start, given, place } = run;
  const { dataDir, company } = place;
  if (await startsInstead(run)) return;
  const repaired = prepareFolder(run);
  if (given.launcher && !(await mayLaunch(run))) return;
  // As after sign-out, when the system still starts what is due. Whoever signs in then could never open it.
  if (given.background && !(await start.hasScreen())) return run.log('not started: there is no screen here');

  const instance = await SingleInstance.take(dataDir, { background: given.background, screen: start.screen });
  if (!instance) return;
  const updated = (process.platform !== 'win32' || given.updated) && readRunState(dataDir)?.by === 'update';
  const launch = takeLaunch(dataDir, given);
  if (launch.start && !launch.handoff) {
    const found = await findKeyName(run);
    const isDenied = typeof found === 'object';
    const wanted = { keyName: isDenied ? undefined : found, opensWindow: !given.background && !isDenied };
    const shell = await start.openShell(dataDir, run.log, wanted);
    // Only now, since the browser comes up while this is read.
    const { runApp } = await import('./run-app.ts').catch(async (error) => {
      await shell.close();
      throw error;
    });
    await runApp({ ...run, shell, isKeyDenied: isDenied, notice: launch.notice, instance, repaired, updated });
    return;
  }
  instance.release();
  if (launch.handoff) {
    const restarted = launch.notice === 'restarted' ? [words.restarted] : [];
    await run.command.start(company, words.background, ...restarted).catch(() => {});
  } else if (launch.notice) await onlyNotify(run, launch.notice);
  // The company stays closed as the person left it, but others may still wake it.
  else if (launch.reason === 'quit') leaveWakeHelper(run);
}

/** Before the app has a log of its own, and for what lives on when that is closed. */
function logLine(dataDir: string, line: string): void {
  const log = new DesktopLog({ dir: join(dataDir, 'logs'), echo: false });
  log.line(line);
  log.close();
}

/** Whoever opens the app once its company was removed means another one. Without any, it is a company again. */
async function startsInstead({ given, place, command }: Run): Promise<boolean> {
  if (!isRemoved(place.dataDir)) return false;
  const [other] = listCompanies(place);
  if (!other) takeBack(place.dataDir);
  // The system only means the one that is gone.
  else if (!given.background) await command.start(other.id);
  return other !== undefined;
}

/** Before anybody has the folder open. */
function prepareFolder({ start, given, place, log }: Run): Redeemed | undefined {
  attempt(() => undoCutOffExchange(place.dataDir));
  const facts = { dataDir: place.dataDir, version: appVersion, note: log };
  if (given.ticket !== undefined) return redeemRepairTicket(facts, given.ticket);
  if (!place.testData || start.env.OSTREL_TEST_KEEP_PROFILE !== '1') checkDataFolder(facts);
  return undefined;
}

/** Whether a start by the system is for this company. */
async function mayLaunch({ given, place, command, packaged }: Run): Promise<boolean> {
  const { companies, company, dataDir } = place;
  if (process.platform !== 'win32' || !packaged) return companies !== undefined;
  if (!companies) return false;
  if (!given.launcherPeer) await startPeers({ companies, company, command, bootAt: bootTime(Date.now()) });
  return opensAtLogin(dataDir);
}

async function onlyNotify({ start, place, log }: Run, kind: StartNoticeKind): Promise<void> {
  const shell = await start.openShell(place.dataDir, log);
  showStartNotice(shell.services.notices, kind);
  await new Promise((resolve) => setTimeout(resolve, noticeMs));
  await shell.close();
}

function leaveWakeHelper({ start, place, command, log }: Run): void {
  const { dataDir, company } = place;
  if (!existsSync(join(dataDir, 'wake.json'))) return;
  startWakeHelper(wakerOf({ appDir: start.appDir, command, company, app: { dataDir }, log }));
}
