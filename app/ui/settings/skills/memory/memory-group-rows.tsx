import { useEffect } from 'preact/hooks';
import { humanId } from '../../../../../common/ids.ts';
import type { KnowledgeItem } from '../../../../../common/records/knowledge.ts';
import { marksOfItem, openMarks } from '../../../../../common/records/note-marks.ts';
import type { Space } from '../../../../../common/records/space.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { AgentAvatar } from '../../../controls/avatars/agent-avatar.tsx';
import { Icon } from '../../../controls/icon.tsx';
import { ListRow } from '../../../controls/layout/list-row.tsx';
import { memo } from '../../../controls/memo.ts';
import { type MenuSection, sectionOf } from '../../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { dayHeading, fullTime } from '../../../controls/time-texts.ts';
import { chatsById, getChat } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { joinPcPath } from '../../../data/files/join-pc-path.ts';
import { spaceList } from '../../../data/lists.ts';
import { allAgentsById, authorName } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { openFileTab } from '../../../pane/contents/open-tabs.ts';
import { pathMenu } from '../../../pane/contents/path-menu.ts';
import { FileRow } from '../file-row.tsx';
import type { MemoryGroup } from './memory-groups.ts';
import { memoryFolderLine } from './memory-groups.ts';

interface MemoryGroupProps {
  group: MemoryGroup;
  folder: string;
  open: boolean;
  onToggle(): void;
}

export function MemoryGroupRows({ group, folder, open, onToggle }: MemoryGroupProps) {
  const { kind, id, items } = group;
  const agent = kind === 'agent' ? allAgentsById.value.get(id) : undefined;
  const spaces = spaceList.use(kind === 'space');
  useEffect(() => {
    if (open && kind === 'conversation' && !chatsById.peek(id)) getChat(id).catch(() => {});
  }, [open]);
  return (
    <div class="memory-group">
      <ListRow
        aria-expanded={open}
        lead={
          <>
            <Icon name={open ? 'caret-down' : 'caret-right'} size={12} />
            {agent && <AgentAvatar agentId={agent.id} size={20} />}
          </>
        }
        label={
          <>
            <b>{memoryGroupName(group, spaces)}</b> <span class="count">{items.length}</span>
          </>
        }
        onClick={onToggle}
      />
      {open && items.map((entry) => <MemoryEntry key={entry.id} entry={entry} folder={folder} />)}
    </div>
  );
}

const MemoryEntry = memo(({ entry, folder }: { entry: KnowledgeItem; folder: string }) => {
  const { id, title, description, pinned, recordedAt, createdBy } = entry;
  const path = joinPcPath(folder, id.replaceAll(':', '/'));
  const writer = createdBy === 'subconscious' ? 'Subconscious' : createdBy === humanId ? 'You' : nameOrId(createdBy);
  return (
    <FileRow
      label={
        <>
          {title}
          {pinned && <Icon name="push-pin" size={13} title="Pinned" />}
        </>
      }
      hint={presentTexts([memoryFolderLine(entry), description]).join(' · ')}
      path={path}
      onOpen={() => openFileTab({ path })}
      menu={() => [...pathMenu({ path }), sharingMenu(entry)]}
    >
      <span class="count">
        <time title={fullTime(recordedAt)}>{dayHeading(recordedAt)}</time> · {writer}
      </span>
    </FileRow>
  );
});

/** Whether agents use the note for others than the person, too. */
function sharingMenu(entry: KnowledgeItem): MenuSection {
  const { id } = entry;
  const isShared = openMarks(marksOfItem(entry)).length === 0;
  const answer = isShared ? { share: [], keep: [id] } : { share: [id], keep: [] };
  return sectionOf([
    canCall('knowledge.share') && {
      label: isShared ? 'Keep private' : 'Share with others',
      icon: 'users',
      onSelect: () => runOrNotify(() => rpc.call('knowledge.share', answer), 'Could not save it'),
    },
  ]);
}

function memoryGroupName({ kind, id }: MemoryGroup, spaces: readonly Space[]): string {
  if (kind === 'company') return 'Company';
  if (kind === 'space') return spaces.find((space) => space.id === id)?.name ?? id;
  if (kind !== 'conversation') return kind === 'agent' ? nameOrId(id) : `References of ${nameOrId(id)}`;
  const chat = chatsById.get(id);
  return chat ? chatTitle(chat) : `Chat ${id}`;
}

function nameOrId(id: string): string {
  const name = authorName(id);
  return name === 'Former member' ? id : name;
}
