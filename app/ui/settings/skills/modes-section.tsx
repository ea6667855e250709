import { useEffect } from 'preact/hooks';
import type { Mode } from '../../../../common/records/mode.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { Group } from '../../controls/layout/group.tsx';
import { together } from '../../controls/listen.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { joinPcPath } from '../../data/files/join-pc-path.ts';
import { onFileSaved } from '../../data/files/saved-files.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { openFileTab } from '../../pane/contents/open-tabs.ts';
import { ListState } from '../list-state.tsx';
import { FileRow, OpenFolderButton } from './file-row.tsx';

/** `root` is the data folder, once it is known. */
export function ModesSection({ readable, root }: { readable: boolean; root?: string }) {
  const { data = [], error, loading, reload } = useLoad(() => rpc.call('modes.list'), []);
  useEffect(() => together(rpc.on('modes.changed', reload), rpc.onOpen(reload), onFileSaved(reload)), []);
  return (
    <Group id="settings-modes" title="Modes" actions={readable && <OpenFolderButton entry="modes" />}>
      <ListState loading={loading} error={error} />
      <div class="file-rows">
        {data
          .toSorted((a, b) => a.name.localeCompare(b.name))
          .map((mode) => (
            <ModeRow key={mode.key} mode={mode} root={root} onChanged={reload} />
          ))}
      </div>
    </Group>
  );
}

function ModeRow({ mode, root, onChanged }: { mode: Mode; root?: string; onChanged(): void }) {
  const { key, name, description, source, overrides } = mode;
  const whose = source !== 'user' ? 'Built-in' : overrides ? 'Yours, in place of the built-in one' : 'Yours';
  const file = source === 'user' && root ? joinPcPath(root, `modes/${key}.md`) : undefined;

  async function remove(): Promise<void> {
    const body = overrides ? 'The built-in mode of this name comes back.' : 'Its file is deleted.';
    if (await confirmDialog({ title: `Delete ${name}?`, body, confirmLabel: 'Delete', danger: true }))
      await runOrNotify(() => rpc.call('modes.delete', { key }).then(onChanged), 'Could not delete');
  }

  return (
    <FileRow
      label={name}
      hint={presentTexts([whose, description]).join(' · ')}
      path={file}
      onOpen={file !== undefined && (() => openFileTab({ path: file }))}
      menu={canCall('modes.delete') && (() => [sectionOf([{ label: 'Delete', danger: true, onSelect: remove }])])}
    />
  );
}
