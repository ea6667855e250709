import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { compareVersions } from '../../../common/compare-versions.ts';
import { waitScript } from '../../runtime/relaunch-after-exit.ts';
import type { Installer } from '../feed/feed-updater.ts';
import { type HelperLaunch, runHelper } from '../install/helper-launch.ts';
import type { AppStart } from '../prepare-updater.ts';
import { InstallRefusal } from '../updater.ts';
import { installDeb } from './install-deb.ts';

interface DebInstallerOptions {
  start: AppStart;
  logs: string;
  quit(launch: HelperLaunch): void;
  log(text: string): void;
}

/** Installs the package as root before the app quits, then starts the new version. */
export function debInstaller({ start, logs, quit, log }: DebInstallerOptions): Installer {
  function quitAndRestart(): void {
    const launch: HelperLaunch = {
      command: '/bin/sh',
      args: ['-c', waitScript, 'tamsel-relaunch', String(process.pid), start.program, ...start.args, '--updated'],
      cwd: '/',
    };
    const failed = () => log('the restart helper did not start');
    try {
      runHelper(launch, { logs }, { started: () => quit(launch), failed });
    } catch {
      failed();
    }
  }

  return {
    installed: { version: installedVersion, quitAndRestart },
    async authorize(update, forget) {
      if (compareVersions(await installedVersion(), update.version) >= 0) return { async run() {}, abort() {} };
      try {
        return await installDeb({ update, log });
      } catch (error) {
        if (error instanceof InstallRefusal && error.next === 'redownload') await forget().catch(() => {});
        throw error;
      }
    },
    quitAndInstall: quitAndRestart,
  };
}

/** Another company's process may have installed an update. */
async function installedVersion(): Promise<string> {
  const query = promisify(execFile)('/usr/bin/dpkg-query', ['-W', 'tamsel']);
  return query.then(({ stdout }) => stdout.trim().split('\t')[1] ?? '').catch(() => '');
}
