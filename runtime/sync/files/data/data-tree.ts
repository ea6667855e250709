import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { parseSecurityTextPath } from '../../../../common/security/security-topics.ts';
import {
  joinTexts,
  type Line,
  type MarkedText,
  markedText,
  marksAfterEdit,
  marksOf,
  textOfLines,
} from '../../../../common/text/joined-texts.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { textOfFile, textsIn } from '../../../prompts/agent-core/others-text.ts';
import { readSecurityFile, usableText } from '../../../security/texts/text-files.ts';
import type { Services } from '../../../services.ts';
import { agentFiles } from '../../../storage/agent-folder.ts';
import { connectorSections } from '../../../storage/connectors/connector-files.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import { type Disk, realDisk } from '../mirror/disk.ts';
import { MirrorEntries } from '../mirror/mirror-entries.ts';
import type { MirroredTree } from '../mirror/mirrored-tree.ts';
import { mirrorNamespaces } from '../mirror/renumber-edits.ts';
import { copyBesideData, isSharedPath, isSkillPath, placeOfShared, sharedTops } from './data-path.ts';

/** Each PC begins with a file that names no apps. */
const emptyLists = new Set(
  Object.values(connectorSections).map((section) => sha256Hex(`${JSON.stringify({ [section]: {} }, null, 2)}\n`)),
);

const { prompts, modes, agents, security } = dataEntries;

export function dataTree(
  { kv, paths, securityTexts }: Pick<Services, 'kv' | 'paths' | 'securityTexts'>,
  disk: Disk = realDisk,
): MirroredTree {
  const root = (path: string) => {
    if (!isSkillPath(path)) return paths.data;
    if (!existsSync(paths.workspace)) throw new Error('the workspace is not there');
    return paths.workspace;
  };
  return {
    disk,
    root,
    placeOf: placeOfShared,
    entries: new MirrorEntries(kv, mirrorNamespaces.file),
    starts: sharedTops,
    maxBytes: Number.MAX_SAFE_INTEGER,
    mode: 0o600,
    carries: isSharedPath,
    copyPath: copyBesideData,
    joins: joinOf,
    // Their owners watch them.
    keepsFolder: (path) => !path.includes('/') || /^agent(s|-skills)\/[^/]+$/.test(path),
    isBare: (path, sha) => path.startsWith(`${dataEntries.connectors}/`) && emptyLists.has(sha),
    /** Whoever may not change a security text can still write into its file. */
    isMeant: (path) =>
      !parseSecurityTextPath(path) ||
      securityTexts.isAccepted(path, usableText(readSecurityFile(join(root(path), path)))),
  };
}

/**
 * What a person writes for agents to go by, on one page wherever they sit: there nobody would find a version that lay beside it. A
 * note is a thing of its own, and stays.
 */
function joinOf(path: string): ((a: MarkedText, b: MarkedText) => MarkedText) | undefined {
  const [top = '', , file = ''] = path.split('/');
  if (!path.endsWith('.md') || path.includes('.rejected')) return undefined;
  if (top === agents && file === agentFiles.system) return joinInstructions;
  const isOwnText = top === agents && (file === agentFiles.human || file === agentFiles.skills);
  if (top === modes || isSkillPath(path) || isOwnText) return (a, b) => joinTexts(a, b, withEachFieldOnce);
  return top === prompts || top === security ? joinTexts : undefined;
}

/** What the owner told the agent alone stays out of what others are told, whichever PC it was written on. */
function joinInstructions(a: MarkedText, b: MarkedText): MarkedText {
  const [ours, theirs] = [partsOf(a), partsOf(b)];
  const own = joinTexts(ours.own, theirs.own);
  const others = textOfLines(joinTexts(ours.others, theirs.others)).trimEnd();
  const isKept = ours.isKept || theirs.isKept;
  const text = `${textOfFile({ own: textOfLines(own).trimEnd(), others, isKept })}\n`;
  // What others are told has its marks from the lines above.
  return { ...markedText(text, marksAfterEdit(marksOf(own), text, 'others', 0)), clash: own.clash };
}

function partsOf(file: MarkedText): { own: MarkedText; others: MarkedText; isKept?: boolean } {
  const { own: text, others, isKept } = textsIn(textOfLines(file));
  const own = markedText(text.trimEnd(), marksOf(file));
  return { own, others: markedText(others.trimEnd(), marksOf(own)), isKept };
}

/** At the head of a skill or mode stand its fields, of which the later change counts. */
function withEachFieldOnce(lines: readonly Line[]): readonly Line[] {
  const end = lines[0]?.text === '---' ? lines.findIndex(({ text }, at) => at > 0 && text === '---') : -1;
  const latest = new Map<string, Line>();
  const fieldOf = ({ text }: Line) => /^\s*[\w-]+:/.exec(text)?.[0];
  for (const line of lines.slice(0, Math.max(0, end))) {
    const [field, known] = [fieldOf(line) ?? '', latest.get(fieldOf(line) ?? '')];
    if (!known || line.at >= known.at) latest.set(field, line);
  }
  return lines.filter((line, at) => at >= end || !fieldOf(line) || latest.get(fieldOf(line) ?? '') === line);
}
