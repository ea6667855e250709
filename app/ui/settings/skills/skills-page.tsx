import './skills-page.css';
import { useEffect } from 'preact/hooks';
import type { Mode } from '../../../../common/records/mode.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { Loading } from '../../controls/empty-state.tsx';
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
import { MemoryOverview } from './memory/memory-overview.tsx';
import { SkillsSection } from './skills-section.tsx';

export function SkillsPage() {
  const readable = canCall('files.readPath');
  const { data, loading } = useLoad(async () => (readable ? rpc.call('system.root') : undefined), [readable]);
  const root = data?.path;
  return (
    <>
      {readable && (
        <Group
          id="settings-memory"
          title="Memory"
          hint="What the company, its branches and each agent know, one Markdown file per entry"
          actions={<OpenFolderButton entry="memory" />}
        >
          {root ? <MemoryOverview root={root} /> : loading && <Loading />}
        </Group>
      )}
      <SkillsSection readable={readable} />
      {canCall('modes.list') && <ModesSection readable={readable} root={root} />}
    </>
  );
}

/** `root` is the data folder, once it is known. */
function ModesSection({ readable, root }: { readable: boolean; root?: string }) {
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
