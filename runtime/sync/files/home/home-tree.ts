import { mebibyte } from '../../../../common/sizes.ts';
import type { Services } from '../../../services.ts';
import { realDisk } from '../mirror/disk.ts';
import type { FileVersion } from '../mirror/file-version.ts';
import { identityOf } from '../mirror/folder-identity.ts';
import { MirrorEntries } from '../mirror/mirror-entries.ts';
import type { MirroredTree } from '../mirror/mirrored-tree.ts';
import { mirrorNamespaces } from '../mirror/renumber-edits.ts';
import { agreedFiles } from './agreed-files.ts';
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
