import { Loading } from '../../controls/empty-state.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Group } from '../../controls/layout/group.tsx';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { OpenFolderButton } from './file-row.tsx';
import { MemoryOverview } from './memory/memory-overview.tsx';
import { ModesSection } from './modes-section.tsx';
import { SkillsSection } from './skills-section.tsx';
import './skills-page.css';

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
