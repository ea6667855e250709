import { existsSync } from 'node:fs';
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { minuteMs } from '../../../common/time/durations.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { fetchInto } from '../feed/download-file.ts';
import type { FeedUpdater } from '../feed/feed-updater.ts';
import type { Release, ReleasedFile } from '../feed/release-feed.ts';
import { latestFile } from '../feed/release-files.ts';
import { UpdateError, type Updater } from '../updater.ts';
import { checkBundle, signerRequirement, stepFailed } from './check-bundle.ts';
import type { RunProgram } from './run-program.ts';

/**
 * Puts the new app into its place once the old one has ended, or the old one back, and opens whichever is there. The new
 * one is checked again: it may have lain where others write for days.
 */
const swapScript = `pid=$1 old=$2 staged=$3 target=$4 previous=$5 failed=$6 version=$7 signer=$8; shift 8
staging=$(dirname "$staged")
open_app() {
  app=$1; shift
  if [ "$#" -gt 0 ]; then open -n "$app" --args --updated "$@"; else open "$app"; fi
}
is_ours() {
  codesign --verify --deep --strict "$staged" && codesign --verify --strict --test-requirement "=$signer" "$staged"
}
checks=0
while kill -0 "$pid" 2> /dev/null; do
  checks=$((checks + 1)); [ "$checks" -gt 600 ] && exit 3
  sleep 0.5
done
rm -rf "$previous"
if ! is_ours || ! mv "$old" "$previous"; then
  echo "$version" > "$failed"; rm -rf "$staging"
  open_app "$old" "$@"; exit 1
fi
if mv "$staged" "$target"; then
  rm -rf "$staging"
  open_app "$target" "$@"; exit 0
fi
echo "$version" > "$failed"
mv "$previous" "$old" && rm -rf "$staging"
open_app "$old" "$@"; exit 1
`;

export interface MacUpdate {
  inner: Pick<FeedUpdater, 'on' | 'emit' | 'checkForUpdates' | 'release'>;
  feed: string;
  /** The running app. */
  bundle: string;
  version: string;
  pid: number;
  arch: string;
  cacheDir: string;
  team: string;
  /** Which company to start again. */
  args: string[];
  run: RunProgram;
  /** Starts /bin/sh with these arguments, apart from this process. */
  spawnHelper(args: string[], cwd: string, failed: (error: unknown) => void): void;
  quit(): void;
  fetchFile?: typeof fetchInto;
}

/** Where a failed update leaves its mark. */
export const failedMark = (cacheDir: string) => join(cacheDir, 'self-update-failed');
export const previousApp = (bundle: string) => join(dirname(bundle), '.ostrel-previous');

/** Replaces the app on macOS by a checked copy of the next version. */
export class MacZipUpdater implements Updater {
  readonly installsItself = true;
  #staged?: { app: string; version: string };
  #swapping = false;

  constructor(private readonly update: MacUpdate) {}

  on(listener: Parameters<Updater['on']>[0]): void {
    this.update.inner.on(listener);
  }

  checkForUpdates(): Promise<void> {
    return this.update.inner.checkForUpdates();
  }

  async downloadUpdate(): Promise<void> {
    const { inner } = this.update;
    const { release } = inner;
    const staged = this.#staged;
    if (!release || staged?.version !== release.version || !existsSync(staged.app)) await this.#fetch(release);
    inner.emit({ type: 'update-downloaded' });
  }

  quitAndInstall(): void {
    const { bundle, quit } = this.update;
    if (!this.#swapping) {
      if (!this.#staged || !existsSync(this.#staged.app)) {
        this.#failed(new UpdateError('ERR_STAGED_UPDATE_GONE', 'The unpacked update is gone.'));
        return;
      }
      this.#swapping = true;
      try {
        this.update.spawnHelper(this.#swap(this.#staged.app), dirname(bundle), (error) => this.#failed(error));
      } catch (error) {
        this.#failed(error);
        return;
      }
    }
    quit();
  }

  #swap(app: string): string[] {
    const { bundle, version, pid, cacheDir, team, args } = this.update;
    const named = join(dirname(bundle), basename(app));
    const target = named !== bundle && existsSync(named) ? bundle : named;
    const places = [bundle, app, target, previousApp(bundle), failedMark(cacheDir)];
    return ['-c', swapScript, 'ostrel-update', String(pid), ...places, version, signerRequirement(team), ...args];
  }

  /** Companies share the app, and may fetch its update at the same time. */
  #own(name: string): string {
    const { args } = this.update;
    if (args.length === 0) return name;
    return `${name}-${sha256Hex(args.join('\0')).slice(0, 16)}`;
  }

  #failed(error: unknown): void {
    this.#swapping = false;
    this.update.inner.emit({ type: 'error', error });
  }

  async #fetch(release: Release | undefined): Promise<void> {
    const { inner, feed, arch, cacheDir, fetchFile = fetchInto } = this.update;
    const zip = release && zipFor(release.files, arch);
    if (!zip) throw new UpdateError('ERR_UPDATER_ZIP_FILE_NOT_FOUND', 'The feed has no zip for this Mac.');
    await mkdir(cacheDir, { recursive: true });
    const file = join(cacheDir, this.#own('update.zip'));
    try {
      const progress = (percent: number) => inner.emit({ type: 'download-progress', percent });
      await fetchFile(file, latestFile(feed, zip.url), zip, progress);
      await this.#stage(file, release.version);
    } finally {
      await rm(file, { force: true });
    }
  }

  async #stage(zip: string, version: string): Promise<void> {
    const { inner, bundle, team, run, cacheDir } = this.update;
    const staging = join(dirname(bundle), this.#own('.ostrel-update'));
    try {
      await rm(staging, { recursive: true, force: true });
      await mkdir(staging);
      const unpacked = await run('ditto', ['-x', '-k', zip, staging], 5 * minuteMs);
      if (unpacked.code !== 0) throw stepFailed('unpack', unpacked.stderr);
      const [name, ...more] = (await readdir(staging)).filter((entry) => entry.endsWith('.app'));
      if (!name || more.length > 0) throw new UpdateError('ERR_UPDATE_BUNDLE', 'The zip does not hold one app.');
      const app = join(staging, name);
      await checkBundle(run, app, { bundle, version, team });
      await run('xattr', ['-dr', 'com.apple.quarantine', app], 3 * minuteMs);
      this.#staged = { app, version };
    } catch (error) {
      await rm(staging, { recursive: true, force: true });
      await writeFile(failedMark(cacheDir), `${this.update.version}\n`).catch(() => {});
      inner.emit({ type: 'manual-only' });
      throw error;
    }
  }
}

/** One for every Mac will do where there is none for this processor. */
function zipFor(files: ReleasedFile[], arch: string): ReleasedFile | undefined {
  const zips = files.filter(({ url }) => url.endsWith('.zip'));
  return zips.find(({ url }) => url.includes(`-${arch}`)) ?? zips.find(({ url }) => url.includes('-universal'));
}
