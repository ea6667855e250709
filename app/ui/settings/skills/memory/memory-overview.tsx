import { useEffect, useState } from 'preact/hooks';
import { humanId } from '../../../../../common/ids.ts';
import { type KnowledgeItem, noteWords } from '../../../../../common/records/knowledge.ts';
import { marksOfItem, openMarks } from '../../../../../common/records/note-marks.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { matchesQuery, searchSnippet } from '../../../../../common/text/search-text.ts';
import { AgentAvatar } from '../../../controls/avatars/agent-avatar.tsx';
import { EmptyState } from '../../../controls/empty-state.tsx';
import { SearchField } from '../../../controls/fields/search-field.tsx';
import { Icon } from '../../../controls/icon.tsx';
import { ListRow } from '../../../controls/layout/list-row.tsx';
import { Rows } from '../../../controls/layout/rows.tsx';
import { memo } from '../../../controls/memo.ts';
import { type MenuSection, sectionOf } from '../../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { SearchMarks } from '../../../controls/search-marks.tsx';
import { dayHeading, fullTime } from '../../../controls/time-texts.ts';
import { chatsById, getChat } from '../../../data/chats/chat-store.ts';
import { spaceList } from '../../../data/lists.ts';
import { forgetNote } from '../../../data/memory/forget-note.ts';
import { notePathIn } from '../../../data/memory/note-files.ts';
import { allAgentsById } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { openFileTab } from '../../../pane/contents/open-tabs.ts';
import { pathMenu } from '../../../pane/contents/path-menu.ts';
import { ListState } from '../../list-state.tsx';
import { FileRow } from '../file-row.tsx';
import { groupMemories, type MemoryGroup, memoryFolderLine, memoryGroupName, nameOrId } from './memory-groups.ts';
import { useMemories } from './use-memories.ts';

const openCompanyUpTo = 12;

const MemoryEntry = memo(({ entry, root, query }: { entry: KnowledgeItem; root: string; query: string }) => {
  const { id, title, description, body, pinned, recordedAt, createdBy } = entry;
  const path = notePathIn(root, id);
  const isInText = query !== '' && !matchesQuery(`${title} ${description}`, query);
  const writer = createdBy === 'subconscious' ? 'Subconscious' : createdBy === humanId ? 'You' : nameOrId(createdBy);
  return (
    <FileRow
      label={
        <>
          <SearchMarks text={title} query={query} />
          {pinned && <Icon name="push-pin" size={13} title="Pinned" />}
        </>
      }
      hint={
        <SearchMarks
          text={presentTexts([memoryFolderLine(entry), isInText ? searchSnippet(body, query) : description]).join(
            ' · ',
          )}
          query={query}
        />
      }
      path={path}
      onOpen={() => openFileTab({ path })}
      menu={() => [...pathMenu({ path }), noteMenu(entry)]}
    >
      <span class="count">
        <time title={fullTime(recordedAt)}>{dayHeading(recordedAt)}</time> · {writer}
      </span>
    </FileRow>
  );
});

export function MemoryOverview({ root }: { root: string }) {
  const { entries, error } = useMemories();
  const [typed, setTyped] = useState('');
  const [toggles, setToggles] = useState<Record<string, boolean>>({});
  if (!entries || entries.length === 0)
    return (
      <Rows>
        <ListState loading={!entries} error={entries ? undefined : error} empty>
          No memories yet.
        </ListState>
      </Rows>
    );
  const query = typed.trim();
  const groups = groupMemories(query ? entries.filter((entry) => matchesQuery(noteWords(entry), query)) : entries);
  return (
    <>
      <SearchField
        label="Search memories"
        placeholder={`Search ${countOf(entries.length, 'memory', 'memories')}`}
        query={typed}
        onQuery={setTyped}
      />
      {groups.length === 0 && <EmptyState>Nothing matches.</EmptyState>}
      <div class="file-rows">
        {groups.map((group) => {
          const { key, kind, items } = group;
          const open = query !== '' || (toggles[key] ?? (kind === 'company' && items.length <= openCompanyUpTo));
          return (
            <MemoryGroupRows
              key={key}
              group={group}
              root={root}
              query={query}
              open={open}
              onToggle={() => setToggles({ ...toggles, [key]: !open })}
            />
          );
        })}
      </div>
    </>
  );
}

interface MemoryGroupProps {
  group: MemoryGroup;
  /** The PC's data folder. */
  root: string;
  /** What the notes were searched for. */
  query: string;
  open: boolean;
  onToggle(): void;
}

function MemoryGroupRows({ group, root, query, open, onToggle }: MemoryGroupProps) {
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
      {open && items.map((entry) => <MemoryEntry key={entry.id} entry={entry} root={root} query={query} />)}
    </div>
  );
}

function noteMenu(entry: KnowledgeItem): MenuSection {
  const { id } = entry;
  // Whether agents use the note for others than the person, too.
  const isShared = openMarks(marksOfItem(entry)).length === 0;
  const answer = isShared ? { share: [], keep: [id] } : { share: [id], keep: [] };
  return sectionOf([
    canCall('knowledge.share') && {
      label: isShared ? 'Keep private' : 'Share with others',
      icon: 'users',
      onSelect: () => runOrNotify(() => rpc.call('knowledge.share', answer), 'Could not save it'),
    },
    canCall('knowledge.forget') && { label: 'Forget', icon: 'trash', danger: true, onSelect: () => forgetNote(entry) },
  ]);
}
