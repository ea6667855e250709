import { attempt } from '../../../../common/attempt.ts';
import { asNumber, asObject, asObjects, asText, tryParseJson } from '../../../../common/json.ts';
import { gitHubHosts } from './public-url.ts';
import type { FetchBytes, SkillListing } from './skill-listing.ts';

const maxAnswerBytes = 128 * 1024;

export function isGitHubFolder({ host, pathname }: URL): boolean {
  return host === gitHubHosts.web && /^\/[^/]+\/[^/]+\/tree\/[^/]/.test(pathname);
}

/** Lists the folder at one commit, so that a push during the download cannot mix two versions. */
export async function walkGitHubFolder(link: URL, fetchBytes: FetchBytes, listing: SkillListing): Promise<void> {
  const { repo, ref, top } = readFolderLink(link);
  const ask = async (path: string) => {
    const answer = await fetchBytes(new URL(`https://${gitHubHosts.api}/repos/${repo}/${path}`), maxAnswerBytes);
    return tryParseJson(answer.toString());
  };
  const sha = asText(asObjects(await ask(`commits?sha=${encodeURIComponent(ref)}&per_page=1`))[0]?.sha);
  if (!/^[0-9a-f]{40}$/.test(sha)) throw new Error('GitHub did not return a commit for this ref.');

  const inRepo = (parts: string[]) => [...top, ...parts].map(encodeURIComponent).join('/');
  const walk = async (folder: string[]): Promise<void> => {
    const items = await ask(`contents/${inRepo(folder)}?ref=${sha}`);
    if (!Array.isArray(items)) throw new Error('GitHub did not return a skill folder.');
    const subfolders: string[][] = [];
    for (const { name, type, size: declared, submodule_git_url: submodule } of items.map(asObject)) {
      if (typeof name !== 'string' || name.includes('/')) throw new Error('GitHub returned an invalid file name.');
      const parts = [...folder, name];
      if (type === 'dir') {
        listing.addFolder(parts.join('/'));
        subfolders.push(parts);
        continue;
      }
      const size = type === 'file' ? (asNumber(declared) ?? -1) : 0;
      if (!Number.isSafeInteger(size) || size < 0) throw new Error('GitHub returned an invalid file size.');
      const read = (maxBytes: number) =>
        fetchBytes(new URL(`https://${gitHubHosts.raw}/${repo}/${sha}/${inRepo(parts)}`), maxBytes);
      listing.addFile(parts.join('/'), size, type === 'file' && !submodule ? read : undefined);
    }
    for (const subfolder of subfolders) await walk(subfolder);
  };
  await walk([]);
}

function readFolderLink({ pathname }: URL): { repo: string; ref: string; top: string[] } {
  const parts = attempt(() => pathname.replace(/\/$/, '').split('/').slice(1).map(decodeURIComponent)) ?? [];
  const [owner = '', repository = '', , ref = '', ...top] = parts;
  const isPart = (part: string) => !/^\.{0,2}$|[/\\]/.test(part);
  const isName = (part: string) => isPart(part) && /^[\w.-]+$/.test(part);
  if (!isName(owner) || !isName(repository) || !ref || ref.includes('\\') || !top.every(isPart)) {
    throw new Error('Invalid GitHub skill folder URL.');
  }
  return { repo: `${owner}/${repository}`, ref, top };
}
