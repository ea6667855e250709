import { spawn } from 'node:child_process';
import { readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { errorText } from '../../common/errors.ts';
import { debInstaller } from './deb/deb-installer.ts';
import { checksumOf, type Download } from './feed/download-file.ts';
import { FeedUpdater, type Installer } from './feed/feed-updater.ts';
import { type Machine, releaseFile } from './feed/release-files.ts';
import { appImageHelper } from './install/app-image-helper.ts';
import { HelperInstaller } from './install/helper-installer.ts';
import type { HelperLaunch } from './install/helper-launch.ts';
import { windowsHelper } from './install/windows-helper.ts';
import { bundleOf, macZipBlocker, readFailedVersion } from './mac/mac-install.ts';
import { MacZipUpdater } from './mac/mac-zip-updater.ts';
import { runProgram } from './mac/run-program.ts';
import type { ReleaseInfo } from './release-info.ts';
import type { Updater } from './updater.ts';

/** What starts this company again. */
export interface AppStart {
  program: string;
  args: string[];
}

export interface Surroundings {
  release: ReleaseInfo & { feed: string };
  machine: Machine;
  version: string;
  start: AppStart;
  /** The company's. */
  logs: string;
  env: NodeJS.ProcessEnv;
  /** The launch says what the log gets once the app has let go of everything. */
  quit(launch?: HelperLaunch): void;
  log(text: string): void;
}

/** The updater for this system and this way of installing the app. */
export function prepareUpdater(around: Surroundings): Updater {
  const { release, machine, version, env } = around;
  const { platform } = machine;
  const cache = cacheFolder(platform, env);
  const inner = new FeedUpdater({
    feed: release.feed,
    platform,
    version,
    file: releaseFile(machine),
    folder: join(cache, 'tamsel-updates'),
    installer: installerFor(around),
  });
  return platform === 'darwin' ? macUpdater(around, inner, macCache(env)) : inner;
}

function installerFor(around: Surroundings): Installer | undefined {
  const { machine, start, logs, env, quit, log } = around;
  if (machine.deb) {
    if (canInstallDeb(start.program)) return debInstaller({ start, logs, quit, log });
    log('this .deb install cannot install packages itself; a new version is offered as a download');
    return undefined;
  }
  const launchFor = helperFor(around, env);
  if (!launchFor) return undefined;
  const installDirectly = (update: Download) =>
    void runSetup(update, quit).catch((error) => log(`the installer did not start: ${errorText(error)}`));
  return new HelperInstaller({
    launchFor: ({ path, sha512 }) => launchFor(path, Buffer.from(sha512, 'base64').toString('hex')),
    logs,
    quit,
    log,
    ...(machine.platform === 'win32' && { installDirectly }),
  });
}

/** Makes the helper that installs a file with this checksum, in hex, where the app can replace itself. */
export function helperFor(
  { machine, start, logs }: Pick<Surroundings, 'machine' | 'start' | 'logs'>,
  { APPIMAGE = '' }: NodeJS.ProcessEnv,
): ((file: string, sum?: string) => HelperLaunch) | undefined {
  const { program, args } = start;
  const log = join(logs, 'update-helper.log');
  const { pid } = process;
  if (machine.platform === 'win32') {
    return (installer, sum) => windowsHelper({ pid, installer, sum, exe: program, log, args });
  }
  if (machine.platform !== 'linux' || !isAbsolute(APPIMAGE)) return undefined;
  return (update, sum) => appImageHelper({ pid, update, sum, target: APPIMAGE, log, args });
}

/** The setup waits for the app by itself, and opens it again. */
async function runSetup({ path, sha512 }: Download, quit: () => void): Promise<void> {
  if ((await checksumOf(path)) !== sha512) throw new Error('The installer is not the released one.');
  spawn(path, ['--updated', '/S', '--force-run'], { detached: true, stdio: 'ignore' }).once('spawn', quit).unref();
}

function macUpdater(around: Surroundings, inner: FeedUpdater, cacheDir: string): Updater {
  const { release, machine, version, start, quit, log } = around;
  const bundle = bundleOf(start.program);
  const blocker = release.appleTeam
    ? macZipBlocker(bundle, version, readFailedVersion(cacheDir))
    : 'the signer is not known';
  if (blocker || !bundle || !release.appleTeam) {
    log(`the app does not replace itself (${blocker}); a new version is offered as a download`);
    return inner;
  }
  return new MacZipUpdater({
    inner,
    feed: release.feed,
    bundle,
    version,
    pid: process.pid,
    arch: machine.arch,
    cacheDir,
    team: release.appleTeam,
    args: start.args,
    run: runProgram,
    spawnHelper(args, cwd, failed) {
      spawn('/bin/sh', args, { cwd, detached: true, stdio: 'ignore' }).once('error', failed).unref();
    },
    quit,
  });
}

/** What an update of the app for macOS leaves for the next start. */
export const macCache = (env: NodeJS.ProcessEnv) => join(cacheFolder('darwin', env), 'ostrel-self-update');

function cacheFolder(platform: NodeJS.Platform, { XDG_CACHE_HOME = '', LOCALAPPDATA }: NodeJS.ProcessEnv): string {
  const home = homedir();
  if (platform === 'darwin') return join(home, 'Library', 'Caches');
  if (platform === 'win32') return LOCALAPPDATA || join(home, 'AppData', 'Local');
  return isAbsolute(XDG_CACHE_HOME) ? XDG_CACHE_HOME : join(home, '.cache');
}

const setUserId = 0o4000;

/** Whether the app may ask for the system's password, and runs from the package that it would replace. */
function canInstallDeb(executable: string): boolean {
  return (
    attempt(() => {
      const { uid, mode } = statSync('/usr/bin/pkexec');
      const mayRise = /^NoNewPrivs:\s*0$/m.test(readFileSync('/proc/self/status', 'utf8'));
      const installed = readFileSync('/var/lib/dpkg/info/tamsel.list', 'utf8').split('\n');
      return uid === 0 && (mode & setUserId) !== 0 && mayRise && installed.includes(executable);
    }) ?? false
  );
}
