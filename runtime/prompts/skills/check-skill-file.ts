import { basename, dirname } from 'node:path';
import { dropUndefined } from '../../../common/columns.ts';
import { isSkillKey, skillSlug } from '../../../common/records/skill.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { readTextCapped } from '../../../machine/files/read-text-capped.ts';
import type { ReadProblem } from '../../../machine/files/read-text-file.ts';
import type { SkillFile } from './skill-file.ts';
import { parseSkillFile } from './skill-file.ts';
import { maxSkillModes } from './skill-keys.ts';
import { stripInvisible } from './strip-invisible.ts';
import { summarizeMarkdown } from './summarize-markdown.ts';

/** A skill in a folder tree outside the registry's roots. */
export interface FoundSkill {
  name: string;
  description: string;
  /** Its folder below the scanned root, with "/". */
  route: string;
  folder: string;
  file: string;
  /** Of the text as it was read. */
  sha256: string;
  version?: string;
  modes: string[];
  size: number;
  updatedAt: number;
  authority: string;
  trusted: boolean;
  /** The description was made from the body. */
  fallback?: true;
}

export type SkillProblem = ReadProblem | 'no-name' | 'no-description' | 'duplicate';

export interface CheckOptions {
  /** Who wrote the tree. Hidden characters are taken out unless it is "builtin", "library" or "agent". */
  authority: string;
  maxBytes?: number;
  /** Makes a missing description from the body. */
  describe?: boolean;
}

const defaultMaxBytes = 256 * 1024;
const trustedAuthorities = ['builtin', 'library', 'agent'];

export function checkSkillFile(file: string, route: string, options: CheckOptions): FoundSkill | SkillProblem {
  const { authority, maxBytes = defaultMaxBytes, describe } = options;
  const read = readTextCapped(file, maxBytes);
  if (typeof read === 'string') return read;
  const trusted = trustedAuthorities.includes(authority);
  const skill = parseFound(read.text, trusted);
  const folder = dirname(file);
  const name = isSkillKey(skill.name) ? skill.name : skillSlug(skill.name) || skillSlug(basename(folder));
  if (!name) return 'no-name';
  const description = firstChars(skill.description, 1024) || (describe && summarizeMarkdown(skill.body));
  if (!description) return 'no-description';
  const modes = new Set(skill.modes.map((mode) => mode.toLowerCase()).filter(isSkillKey));
  return dropUndefined({
    name,
    description,
    route,
    folder,
    file,
    sha256: sha256Hex(read.text),
    version: skill.version,
    modes: [...modes].slice(0, maxSkillModes),
    size: read.size,
    updatedAt: read.mtime,
    authority,
    trusted,
    fallback: skill.description ? undefined : true,
  });
}

/** `changed`: the file is not the one that the scan saw. */
export function readSkillBody(
  skill: FoundSkill,
  maxBytes = defaultMaxBytes,
): { body: string; sha256: string; changed: boolean } | ReadProblem {
  const read = readTextCapped(skill.file, maxBytes);
  if (typeof read === 'string') return read;
  const sha256 = sha256Hex(read.text);
  return { body: parseFound(read.text, skill.trusted).body, sha256, changed: sha256 !== skill.sha256 };
}

function parseFound(text: string, trusted: boolean): SkillFile {
  return parseSkillFile((trusted ? text : stripInvisible(text).text).replace(/\r\n?/g, '\n'));
}
