import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { asObjects, asText, isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import type { ReleaseList } from '../../../common/records/repair-state.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { readText } from '../../net/outgoing/http-json.ts';
import type { Outside } from '../../outside/outside.ts';
import { githubSite } from '../github/github-site.ts';

const perPage = 8;
const maxPage = 1000;
const timeLimitMs = 8000;
const maxAnswerBytes = 4 * mebibyte;
const versionPattern = /^\d{1,8}\.\d{1,8}\.\d{1,8}(?:-[a-z\d][a-z\d.-]{0,40})?$/i;

interface Machine {
  platform: NodeJS.Platform;
  arch: string;
  isDebInstall: boolean;
}

export function thisMachine(executable: string): Machine {
  const { platform, arch } = process;
  const packageType = () => readFileSync(join(dirname(executable), 'resources', 'package-type'), 'utf8');
  return { platform, arch, isDebInstall: platform === 'linux' && attempt(packageType)?.trim() === 'deb' };
}

/** The release file for a PC; nothing when there is none. */
export function releaseAssetName({ platform, arch, isDebInstall }: Machine): string | undefined {
  if (platform === 'darwin') return ['x64', 'arm64'].includes(arch) ? 'tamsel-mac-universal.dmg' : undefined;
  if (arch !== 'x64') return undefined;
  if (platform === 'win32') return 'tamsel-windows-x64.exe';
  return platform === 'linux' ? `tamsel-linux-x64.${isDebInstall ? 'deb' : 'AppImage'}` : undefined;
}

/** The published versions of the app, the newest first. */
export class Releases {
  constructor(
    private readonly outside: Outside,
    readonly assetName: string | undefined,
  ) {}

  async listReleases(page: number, signal: AbortSignal): Promise<ReleaseList> {
    if (!Number.isInteger(page) || page < 1 || page > maxPage) throwBadRequest('Choose a release list page.');
    try {
      return await this.#load(page, signal);
    } catch (cause) {
      const message = 'Could not load versions. Try again or open GitHub releases.';
      throw new OstrelError('unavailable', message, { cause });
    }
  }

  /** Of the list without a version, else of the version's page, or of its file for this PC. */
  releaseAddress(version: string | null, asset: boolean): string {
    const { web, repository } = githubSite(this.outside);
    if (version === null ? asset : !versionPattern.test(version)) throwBadRequest('Choose a Tamsel version.');
    if (!repository) throwUnavailable('This build of Tamsel names no release page.');
    const releases = `${web}/${repository}/releases`;
    if (version === null) return releases;
    return asset && this.assetName
      ? `${releases}/download/v${version}/${this.assetName}`
      : `${releases}/tag/v${version}`;
  }

  async #load(page: number, signal: AbortSignal): Promise<ReleaseList> {
    const { api, repository } = githubSite(this.outside);
    if (!repository) throw new Error('This build names no repository.');
    const response = await fetch(`${api}/repos/${repository}/releases?per_page=${perPage}&page=${page}`, {
      headers: { accept: 'application/vnd.github+json' },
      redirect: 'error',
      signal: AbortSignal.any([signal, AbortSignal.timeout(timeLimitMs)]),
    });
    const releases = response.ok && tryParseJson(await readText(response, 'GitHub', maxAnswerBytes));
    if (!Array.isArray(releases)) throw new Error(`GitHub answered ${response.status}.`);
    const hasNext = /rel="?next\b/.test(response.headers.get('link') ?? '');
    return { versions: releases.flatMap((release) => this.#entry(release) ?? []), more: page < maxPage && hasNext };
  }

  #entry(release: unknown): ReleaseList['versions'][number] | undefined {
    if (!isPlainObject(release) || release.draft) return undefined;
    const tag = asText(release.tag_name);
    const version = tag.slice(1);
    if (!tag.startsWith('v') || !versionPattern.test(version)) return undefined;
    const isFile = ({ name, state }: JsonObject) => name === this.assetName && state !== 'new';
    const downloadable = this.assetName !== undefined && asObjects(release.assets).some(isFile);
    return { version, prerelease: release.prerelease === true, downloadable };
  }
}
