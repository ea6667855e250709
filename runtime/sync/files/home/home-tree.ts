import { join } from 'node:path';
import { asObject, isPlainObject } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { readJsonFile } from '../../../../machine/files/read-json-file.ts';
import type { Services } from '../../../services.ts';
import { realDisk } from '../mirror/disk.ts';
import type { FileVersion } from '../mirror/file-version.ts';
import { identityOf } from '../mirror/folder-identity.ts';
import { MirrorEntries } from '../mirror/mirror-entries.ts';
import type { MirroredTree } from '../mirror/mirrored-tree.ts';
import { mirrorNamespaces } from '../mirror/renumber-edits.ts';
import type { HomeFolder } from './home-holder.ts';
import { copyBesideProject, isProjectPath } from './home-path.ts';

export const homeNamespace = mirrorNamespaces.home;
export const maxHomeFileBytes = 256 * mebibyte;

export function homeEntries({ kv }: Pick<Services, 'kv'>, agentId: string): MirrorEntries {
  return new MirrorEntries(kv, homeNamespace, `${agentId}:`);
}

/** `sharing`: other agents whose home project is the same folder. They tell of one version, not of several. */
export function homeTree(
  services: Pick<Services, 'kv' | 'paths'>,
  { agentId, root, id, key }: HomeFolder,
  sharing: () => readonly string[] = () => [],
): MirroredTree {
  let agreed: ReturnType<typeof agreedFiles> | undefined;
  return {
    disk: realDisk,
    entries: homeEntries(services, agentId),
    starts: [''],
    maxBytes: maxHomeFileBytes,
    mode: 0o666 & ~process.umask(),
    carries: isProjectPath,
    copyPath: copyBesideProject,
    agreed(path) {
      agreed ??= agreedFiles(services.paths.data, key, id);
      return agreed(path);
    },
    root() {
      if (identityOf(root) !== id) throw new Error('the project folder is not the one it was');
      return root;
    },
    twin(path, sha): FileVersion | undefined {
      for (const other of sharing()) {
        const { here, waits } = homeEntries(services, other).get(path) ?? {};
        if (!waits && here?.sha === sha) return here;
      }
      return undefined;
    },
  };
}

/** The contents on which PCs had agreed before they mirrored a project folder: by path, their SHA-256. Seldom there. */
function agreedFiles(data: string, key: string, identity: string): (path: string) => ReadonlySet<string> | undefined {
  const file = join(data, 'share', `project-${sha256Hex(key).slice(0, 24)}.json`);
  const { id, agreed } = asObject(readJsonFile(file));
  const byPath = new Map<string, Set<string>>();
  // It knows the folder by its place on the disk alone.
  if (typeof id !== 'string' || !identity.startsWith(`${id}:`) || !isPlainObject(agreed)) return () => undefined;
  for (const [path, sha] of Object.values(agreed).flatMap((each) => Object.entries(asObject(each)))) {
    if (typeof sha === 'string' && sha) byPath.set(path, (byPath.get(path) ?? new Set()).add(sha));
  }
  return (path) => byPath.get(path);
}
