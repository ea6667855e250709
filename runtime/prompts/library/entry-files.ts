import { asObjects, asText, tryParseJson } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import { skillFileName } from '../skills/skill-file.ts';
import { stripInvisible } from '../skills/strip-invisible.ts';
import type { LibraryEntry } from './library-entry.ts';
import { dayOrEmpty, hashNormalize, isRelativePath } from './library-entry.ts';
import { libraryBaseUrl, libraryGet, requireLibraryBaseUrl } from './library-get.ts';

type Reaching = Pick<Services, 'outside'>;

interface EntryNote {
  stars: number;
  note: string;
  day: string;
}

/** From its repository at the commit that the catalogue names, or from the library when a company shared it. */
export async function fetchLibraryFile(
  { outside }: Reaching,
  entry: LibraryEntry,
  file = skillFileName,
): Promise<string> {
  if (!isRelativePath(file)) throw new Error('Skill contains an unsafe file path.');
  const { id, kind, repo, commit, path } = entry;
  const folder = repo
    ? presentTexts([outside.addresses.githubRaw, repo, commit, path]).join('/')
    : `${requireLibraryBaseUrl(outside)}shared/${kind}/${id}`;
  return (await libraryGet(`${folder}/${file}`, 1_000_000)).toString();
}

/** The entry's text, only when it is the one that the index saw. */
export async function verifiedSkillText(
  services: Reaching,
  entry: LibraryEntry,
): Promise<{ text: string; removed: number }> {
  const text = await fetchLibraryFile(services, entry);
  if (sha256Hex(hashNormalize(text)) === entry.hash) return stripInvisible(text);
  throw new Error(
    `Entry ${entry.id} changed at its source since the index read it; the next index run brings it back.`,
  );
}

/** What those who rated it wrote. None when they cannot be had. */
export async function fetchEntryNotes({ outside }: Reaching, { id, votes }: LibraryEntry): Promise<EntryNote[]> {
  const base = libraryBaseUrl(outside);
  if (votes === 0 || !base) return [];
  const answer = await libraryGet(`${base}notes/${id}.json`, 100_000).catch(() => '');
  return asObjects(tryParseJson(answer.toString()))
    .flatMap(({ stars, note, day }) =>
      isStars(stars) && typeof note === 'string'
        ? { stars, note: firstChars(note, 300), day: dayOrEmpty(asText(day)) }
        : [],
    )
    .slice(0, 5);
}

function isStars(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= 5;
}
