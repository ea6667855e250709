import { useState } from 'preact/hooks';
import { noteWords } from '../../../../../common/records/knowledge.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { matchesQuery } from '../../../../../common/text/search-text.ts';
import { EmptyState } from '../../../controls/empty-state.tsx';
import { SearchField } from '../../../controls/fields/search-field.tsx';
import { Rows } from '../../../controls/layout/rows.tsx';
import { ListState } from '../../list-state.tsx';
import { MemoryGroupRows } from './memory-group-rows.tsx';
import { groupMemories } from './memory-groups.ts';
import { useMemories } from './use-memories.ts';

const openCompanyUpTo = 12;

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
