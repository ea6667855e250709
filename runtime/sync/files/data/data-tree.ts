import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { parseSecurityTextPath } from '../../../../common/security/security-topics.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { readSecurityFile, usableText } from '../../../security/texts/text-files.ts';
import type { Services } from '../../../services.ts';
import { connectorSections } from '../../../storage/connectors/connector-files.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import { type Disk, realDisk } from '../mirror/disk.ts';
import { MirrorEntries } from '../mirror/mirror-entries.ts';
import type { MirroredTree } from '../mirror/mirrored-tree.ts';
import { mirrorNamespaces } from '../mirror/renumber-edits.ts';
import { copyBesideData, isSharedPath, isSkillPath, placeOfShared, sharedTops } from './data-path.ts';
import { joinOf } from './joined-files.ts';

/** Each PC begins with a file that names no apps. */
const emptyLists = new Set(
  Object.values(connectorSections).map((section) => sha256Hex(`${JSON.stringify({ [section]: {} }, null, 2)}\n`)),
);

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
