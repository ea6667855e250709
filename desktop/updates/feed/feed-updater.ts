import { compareVersions } from '../../../common/compare-versions.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type InstallAuthorization, UpdateError, type Updater, type UpdaterEvent } from '../updater.ts';
import { type Download, downloadFile, forgetDownload, removeDownloads } from './download-file.ts';
import { fetchRelease } from './fetch-release.ts';
import { feedFile, type Release, readRelease } from './release-feed.ts';
import { latestFile } from './release-files.ts';

/** How a downloaded update gets into its place. */
export interface Installer {
  quitAndInstall(update: Download): void;
  /** `forget` drops a download that is of no use. */
  authorize?(update: Download, forget: () => Promise<void>): Promise<InstallAuthorization>;
  /** Where all companies of a PC share one app, and another one may have updated it. */
  installed?: {
    version(): Promise<string>;
    quitAndRestart(): void;
  };
}

interface Options {
  feed: string;
  platform: NodeJS.Platform;
  version: string;
  /** The released file that this machine installs. */
  file?: string;
  /** Where downloads are kept. */
  folder: string;
  /** Missing where the person has to install by hand. */
  installer?: Installer;
}

const checkMs = 30 * secondMs;
const mostFeedBytes = 256 * 1024;

/** Follows the releases of the project's feed. */
export class FeedUpdater implements Updater {
  readonly installsItself: boolean;
  readonly authorizeInstall?: Updater['authorizeInstall'];
  readonly #listeners = new Set<(event: UpdaterEvent) => void>();
  #release?: Release;
  #download?: Download;
  #isInstalled = false;

  constructor(private readonly options: Options) {
    const { installer } = options;
    this.installsItself = installer !== undefined;
    const authorize = installer?.authorize?.bind(installer);
    if (authorize) this.authorizeInstall = async () => authorize(this.#downloaded(), () => this.#forget());
  }

  /** The one that was announced last. */
  get release(): Release | undefined {
    return this.#release;
  }

  on(listener: (event: UpdaterEvent) => void): void {
    this.#listeners.add(listener);
  }

  emit(event: UpdaterEvent): void {
    for (const listener of this.#listeners) listener(event);
  }

  async checkInstalled(): Promise<boolean> {
    const { installer, version } = this.options;
    const there = await installer?.installed?.version();
    if (!there || compareVersions(there, version) <= 0) return false;
    this.#isInstalled = true;
    this.emit({ type: 'update-installed', version: there });
    return true;
  }

  async checkForUpdates(): Promise<void> {
    const { feed, platform, version, folder } = this.options;
    if (await this.checkInstalled()) return;
    this.emit({ type: 'checking-for-update' });
    const response = await fetchRelease(latestFile(feed, feedFile(platform)), AbortSignal.timeout(checkMs));
    if (!response.ok) throw new UpdateError('ERR_UPDATER_FEED', `The release feed answered ${response.status}.`);
    const release = readRelease(await shortText(response));
    const isNews = compareVersions(release.version, version) > 0 && !release.version.includes('-');
    if (isNews) this.#release = release;
    else await removeDownloads(folder, (each) => compareVersions(each, version) <= 0);
    this.emit(isNews ? { type: 'update-available', version: release.version } : { type: 'update-not-available' });
  }

  async downloadUpdate(): Promise<void> {
    const { feed, file, folder } = this.options;
    const released = this.#release?.files.find(({ url }) => url === file);
    if (!this.#release || !released) {
      throw new UpdateError('ERR_UPDATER_FILE_NOT_FOUND', 'The feed has no file for this PC.');
    }
    this.#download = await downloadFile({
      address: latestFile(feed, released.url),
      file: released,
      version: this.#release.version,
      folder,
      progress: (percent) => this.emit({ type: 'download-progress', percent }),
    });
    this.emit({ type: 'update-downloaded' });
  }

  quitAndInstall(): void {
    const { installer } = this.options;
    if (this.#isInstalled) installer?.installed?.quitAndRestart();
    else installer?.quitAndInstall(this.#downloaded());
  }

  #downloaded(): Download {
    if (!this.#download) throw new UpdateError('ERR_UPDATER_NO_DOWNLOAD', 'There is no downloaded update.');
    return this.#download;
  }

  async #forget(): Promise<void> {
    const download = this.#download;
    this.#download = undefined;
    if (download) await forgetDownload(download);
  }
}

async function shortText(response: Response): Promise<string> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > mostFeedBytes) throw new UpdateError('ERR_UPDATER_INVALID_FEED', 'The release feed is too long.');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString('utf8');
}
