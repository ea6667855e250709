import { pathBaseName } from '../../../../common/paths/pc-path.ts';
import type { PathEntry } from '../../../../common/records/path.ts';
import { ListRow } from '../../controls/layout/list-row.tsx';
import { visibleName } from '../../conversation/attachments/file-chip.tsx';
import { usePaneSpace } from '../pane-space.ts';
import { openListingEntry } from './open-tabs.ts';
import type { PathPlace } from './path-place.ts';

interface PathNotFoundProps {
  tab: PathPlace & { id: string };
  near?: readonly PathEntry[];
  onCreate?(): void;
}

export function PathNotFound({ tab: { id, path, device }, near = [], onCreate }: PathNotFoundProps) {
  const space = usePaneSpace();
  const name = visibleName(pathBaseName(path) || path);
  return (
    <div class="pane-rows">
      <p class="muted">
        {name} was not found{device && ' on another PC'}.
      </p>
      {near.length > 0 && (
        <ul aria-label="Similar paths">
          {near.map((entry) => (
            <li key={entry.path}>
              <ListRow
                icon={entry.folder ? 'folder' : 'file'}
                label={visibleName(entry.name)}
                hint={parentFolderOf(entry.path)}
                onClick={() => openListingEntry({ ...entry, device }, { space, replace: id })}
              />
            </li>
          ))}
        </ul>
      )}
      {onCreate && <ListRow icon="plus" label={`Create ${name}`} onClick={onCreate} />}
    </div>
  );
}

function parentFolderOf(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf('/'), path.lastIndexOf('\\')));
}
