import { homedir } from 'node:os';
import type { DesktopFacts } from '../../common/desktop/port-messages.ts';
import { appVersion } from '../../common/version.ts';
import { downloadsFolder } from '../../machine/files/downloads-folder.ts';
import type { Shell } from '../platform/shell.ts';
import { systemLanguages } from '../platform/system-languages.ts';
import { type Desktop, startDesktop } from '../start-desktop.ts';
import { CompanyActions } from './companies/company-actions.ts';
import { startAfterUpdate } from './companies/launcher-peers.ts';
import type { Redeemed } from './data-folder/redeem-ticket.ts';
import { RepairActions } from './data-folder/repair-actions.ts';
import { Housekeeping } from './housekeeping.ts';
import { answerOtherStart } from './launch/answer-other-start.ts';
import type { StartNoticeKind } from './launch/decide-launch.ts';
import { RunStateFile } from './launch/run-state.ts';
import type { SingleInstance } from './launch/single-instance.ts';
import { sayNotStarted, tell } from './say-not-started.ts';
import type { Run } from './start-app.ts';
import { showStartNotice } from './start-notices.ts';
import { tellKeyDenied } from './storage-key/find-key-name.ts';

interface AppRun extends Run {
  shell: Shell;
  /** The system keeps the storage key back. */
  isKeyDenied: boolean;
  notice?: StartNoticeKind;
  instance: SingleInstance;
  repaired?: Redeemed;
  /** This run follows an update. */
  updated: boolean;
}

/** Runs the app in this process, which holds its company. */
export async function runApp(run: AppRun): Promise<void> {
  const { start, given, place, command, packaged, shell, instance, repaired, log } = run;
  const { env, appDir } = start;
  const { dataDir, company, companies, testData } = place;
  const runState = new RunStateFile(dataDir);
  let desktop: Desktop | undefined;
  const show = () => void desktop?.show();
  const exit = (code: number) => {
    instance.release();
    process.exit(code);
  };
  const quit = () => {
    if (desktop) {
      desktop.quit();
      return;
    }
    runState.quit('person');
    exit(0);
  };
  const endSession = () => {
    runState.quit('system');
    quit();
  };
  quitOnSignals({ quit, endSession });
  if (run.isKeyDenied) {
    await tellKeyDenied(shell);
    return quit();
  }
  // Nobody could open the window any more, or find the app in a tray.
  shell.services.onScreenGone?.(endSession);

  const app: DesktopFacts = {
    version: appVersion,
    packaged,
    dataDir,
    executable: command.program,
    pid: process.pid,
    companies,
    start: given.start,
    sandboxOff: shell.sandboxOff,
  };
  const testMode = testData !== undefined;
  const housekeeping = new Housekeeping({ app, appDir, company, command, runState, testMode, env, log });
  const downloads = testData ? `${testData}-downloads` : downloadsFolder(homedir());
  const isShown = () => desktop?.isShown() ?? false;
  const isDraining = () => desktop?.isDraining() ?? false;
  const sweep = () => housekeeping.sweep();
  const operations = {
    repair: new RepairActions({ dataDir, version: appVersion, company, command, downloads, isDraining, quit }),
    companies:
      companies && new CompanyActions({ app: { companies, dataDir }, company, command, isShown, show, quit, sweep }),
  };
  try {
    desktop = await startDesktop({
      shell,
      appDir,
      app,
      company,
      background: given.background,
      env,
      downloads,
      languages: systemLanguages(env),
      again: { program: command.program, args: command.args(company) },
      operations,
      housekeeping,
      recordQuit: (by) => runState.quit(by),
      exit,
    });
  } catch (error) {
    await sayNotStarted(shell, error, dataDir);
    return exit(1);
  }
  instance.onOtherStart((other) => {
    if (!runState.by) housekeeping.otherStart();
    return answerOtherStart(other, { endedBy: runState.by, screen: start.screen, show });
  });
  if (repaired?.kind === 'failed' && !repaired.told) {
    void tell(
      shell,
      repaired.restore ? 'Could not bring back your old data' : 'Could not start fresh',
      repaired.message,
    );
  }
  if (run.updated && companies) await startAfterUpdate({ companies, company, command });
  const notice = run.notice ?? (given.restarted ? 'restarted' : undefined);
  if (notice) showStartNotice(shell.services.notices, notice, show);
}

/** Ctrl+C is the person's. With the others the system ends its programs, as when the person signs out. */
function quitOnSignals({ quit, endSession }: { quit(): void; endSession(): void }): void {
  process.on('SIGINT', quit);
  for (const signal of ['SIGTERM', 'SIGHUP'] as const) process.on(signal, endSession);
}
