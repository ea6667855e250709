import { useState } from 'preact/hooks';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { EmptyState } from '../../../controls/empty-state.tsx';
import { SearchField } from '../../../controls/fields/search-field.tsx';
import { Rows } from '../../../controls/layout/rows.tsx';
import { ListState } from '../../list-state.tsx';
import { MemoryGroupRows } from './memory-group-rows.tsx';
import { groupMemories } from './memory-groups.ts';
import { useMemories } from './use-memories.ts';

const openCompanyUpTo = 12;

export function MemoryOverview({ folder }: { folder: string }) {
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
  const query = typed.trim().toLowerCase();
  const groups = groupMemories(
    entries.filter(({ title, description = '' }) => `${title}\n${description}`.toLowerCase().includes(query)),
  );
  return (
    <>
      <SearchField
        label="Filter memories"
        placeholder={`Filter ${countOf(entries.length, 'memory', 'memories')}`}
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
              folder={folder}
              open={open}
              onToggle={() => setToggles({ ...toggles, [key]: !open })}
            />
          );
        })}
      </div>
    </>
  );
}
