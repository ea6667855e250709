import { errorText } from '../../../../common/errors.ts';
import { skillFileName } from '../../../../common/records/skill.ts';
import type { ZipEntry } from '../../../media/documents/zip.ts';
import { readZipEntry, zipEntries } from '../../../media/documents/zip.ts';
import { refuseUnsafeSkillPath } from '../skill-paths.ts';
import { maxSkillPaths, type SkillListing } from './skill-listing.ts';

const unixType = { mask: 0xf000, folder: 0x4000, file: 0x8000 };

export function readSkillZip(archive: Buffer, listing: SkillListing): void {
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
