import { attempt } from '../../../../common/attempt.ts';
import { errorText } from '../../../../common/errors.ts';
import { asText } from '../../../../common/json.ts';
import { skillFileName, skillSlug } from '../../../../common/records/skill.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { cleanLine, firstChars } from '../../../../common/text/cut-text.ts';
import { parseFrontMatter } from '../../../../common/text/front-matter.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { timeLimit } from '../../../../common/time/time-limit.ts';
import { readZipEntry, type ZipEntry, zipEntries } from '../../../media/documents/zip.ts';
import type { SkillDocument } from '../install-skill-folder.ts';
import { provenanceNote } from '../provenance-note.ts';
import { refuseUnsafeSkillPath } from '../skill-paths.ts';
import { stripInvisible } from '../strip-invisible.ts';
import { summarizeMarkdown } from '../summarize-markdown.ts';
import { isGitHubFolder, walkGitHubFolder } from './github-folder.ts';
import type { Downloader } from './public-download.ts';
import { refuseSecretSkill } from './secret-kind.ts';
import { type FetchBytes, maxSkillPaths, SkillListing } from './skill-listing.ts';

const unixType = { mask: 0xf000, folder: 0x4000, file: 0x8000 };

const maxFileBytes = 64 * 1024;
const maxTotalBytes = 512 * 1024;
const maxZipBytes = 2 * mebibyte;
const installMs = 25 * secondMs;
const strictUtf8 = new TextDecoder('utf-8', { fatal: true });

interface DownloadedSkill {
  name: string;
  description: string;
  /** It begins with the note that says where it came from. */
  body: string;
  documents: SkillDocument[];
  files: { file: string; bytes: number }[];
  bytes: number;
  skipped: string[];
  warnings: string[];
}

/** Everything behind the link is a stranger's data. Nothing is written here. */
export async function downloadSkill(link: URL, download: Downloader, stop?: AbortSignal): Promise<DownloadedSkill> {
  refuseSecretSkill(link.href);
  const signal = timeLimit(installMs, stop, 'The download took longer than 25 s.');
  const { kept, skipped } = await listSkill(link, async (url, maxBytes) => {
    const bytes = await download(url, { maxBytes, signal }).catch((error) => {
      throw signal.aborted ? signal.reason : error;
    });
    if (bytes.length > maxBytes) throw new Error('Skill download exceeds its size limit.');
    return bytes;
  });
  if (!kept.some(({ path }) => path === skillFileName)) {
    throw new Error('There is no readable SKILL.md at the root of this skill.');
  }
  if (kept.some(({ size }) => size > maxFileBytes) || kept.reduce((sum, { size }) => sum + size, 0) > maxTotalBytes) {
    throw new Error('Skill exceeds its size limit.');
  }

  const read: (SkillDocument & { bytes: number; removed: number })[] = [];
  let total = 0;
  for (const file of kept.toSorted((a, b) => a.path.localeCompare(b.path))) {
    signal.throwIfAborted();
    const bytes = await file.read(Math.min(maxFileBytes, maxTotalBytes - total));
    total += bytes.length;
    read.push({ file: file.path, bytes: bytes.length, ...plainText(bytes) });
  }

  const main = read.find(({ file }) => file === skillFileName);
  const { hasExtraKeys, ...skill } = readStrangersSkill(main?.text ?? '', link.hostname);
  return {
    ...skill,
    documents: read.filter((each) => each !== main).map(({ file, text }) => ({ file, text })),
    files: read.map(({ file, bytes }) => ({ file, bytes })),
    bytes: total,
    skipped: skipped.toSorted(),
    warnings: presentTexts([
      hasExtraKeys && 'Extra front matter was ignored; this skill grants no tool rights.',
      read.some(({ removed }) => removed > 0) && 'Hidden characters were removed.',
      skipped.length > 0 && 'Only documents are kept. Other files are left out.',
    ]),
  };
}

async function listSkill(link: URL, fetchBytes: FetchBytes): Promise<SkillListing> {
  const listing = new SkillListing();
  if (isGitHubFolder(link)) await walkGitHubFolder(link, fetchBytes, listing);
  else if (/\.zip$/i.test(link.pathname)) readSkillZip(await fetchBytes(link, maxZipBytes), listing);
  else if (/\/skill\.md$/i.test(link.pathname)) listing.addFile(skillFileName, 0, (max) => fetchBytes(link, max));
  else throw new Error('Use a GitHub tree URL, a raw SKILL.md URL, or a ZIP URL.');
  return listing;
}

function readSkillZip(archive: Buffer, listing: SkillListing): void {
  const directory = zipEntries(archive, { maxEntries: maxSkillPaths, rejectDuplicates: true });
  const entries = [...directory.values()].map((entry) => {
    const isFolder = entry.name.endsWith('/');
    const path = isFolder ? entry.name.slice(0, -1) : entry.name;
    refuseUnsafeSkillPath(path);
    const type = (entry.externalAttributes >>> 16) & unixType.mask;
    if (type !== 0 && type !== (isFolder ? unixType.folder : unixType.file)) {
      throw new Error('Skill archives may not contain links or special files.');
    }
    return { entry, path, isFolder };
  });

  const top = topOf(entries.flatMap(({ path, isFolder }) => (isFolder ? [] : path)));
  for (const { entry, path, isFolder } of entries) {
    if (!path.startsWith(top)) {
      if (!isFolder) throw new Error('ZIP contains files outside its skill folder.');
    } else if (isFolder) listing.addFolder(path.slice(top.length));
    else listing.addFile(path.slice(top.length), entry.size, (maxBytes) => inflate(archive, entry, maxBytes));
  }
}

/** Empty for the archive's root, else a folder with its closing "/". */
function topOf(files: string[]): string {
  if (files.includes(skillFileName)) return '';
  const [only, second] = files.filter((path) => /^[^/]+\/SKILL\.md$/.test(path));
  if (!only || second) throw new Error('ZIP needs one SKILL.md at its root or inside one top-level folder.');
  return only.slice(0, -skillFileName.length);
}

function inflate(archive: Buffer, entry: ZipEntry, maxBytes: number): Uint8Array {
  try {
    const bytes = readZipEntry(archive, entry, { left: maxBytes });
    if (bytes.length === entry.size) return bytes;
  } catch (error) {
    if (errorText(error) !== 'entry too large') throw error;
  }
  throw new Error('Skill archive entry has an invalid size.');
}

function plainText(bytes: Uint8Array): { text: string; removed: number } {
  const decoded = attempt(() => strictUtf8.decode(bytes));
  if (decoded === undefined || /[\0-\x08\v\f\x0e-\x1f\x7f]/.test(decoded)) {
    throw new Error('Skill files must contain plain UTF-8 text.');
  }
  const cleaned = stripInvisible(decoded);
  refuseSecretSkill(cleaned.text);
  return cleaned;
}

function readStrangersSkill(text: string, host: string) {
  const { data, body } = parseFrontMatter(text);
  const name = asText(data.name);
  if (name.length < 2 || skillSlug(name) !== name) {
    throw new Error('SKILL.md needs a name of 2–64 lowercase letters, digits and hyphens.');
  }
  if (!body || body.length > 60_000) throw new Error('SKILL.md needs a body of 1–60,000 characters.');
  // Escapes in a quoted description can spell characters that the file itself does not hold.
  const given = cleanLine(stripInvisible(asText(data.description)).text);
  const description = firstChars(given, 1024) || summarizeMarkdown(body);
  refuseSecretSkill(description);
  return {
    name,
    description,
    body: `${provenanceNote({ kind: 'folder', folder: host })}\n\n${body}`,
    hasExtraKeys: Object.keys(data).some((key) => key !== 'name' && key !== 'description'),
  };
}
