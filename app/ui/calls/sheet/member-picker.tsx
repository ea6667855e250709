import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { Switch } from '../../controls/choices/switch.tsx';
import { EmptyState } from '../../controls/empty-state.tsx';
import { SearchField } from '../../controls/fields/search-field.tsx';
import { type CallMemberRow, companyMemberRows, findMembers } from './member-rows.ts';

interface MemberPickerProps {
  chatRows: readonly CallMemberRow[];
  wholeSystem: boolean;
  /** Missing where only the chat's members can be called. */
  onWholeSystem?(on: boolean): void;
  children(row: CallMemberRow): ComponentChildren;
}

export function MemberPicker({ chatRows, wholeSystem, onWholeSystem, children }: MemberPickerProps) {
  const [search, setSearch] = useState('');
  const rows = wholeSystem ? findMembers(companyMemberRows(), search) : chatRows;
  return (
    <>
      {onWholeSystem && (
        <div class="whole-system">
          <span class="grow">Whole system</span>
          <Switch label="Whole system" checked={wholeSystem} onChange={onWholeSystem} />
        </div>
      )}
      {wholeSystem && <SearchField label="Search agents and people" query={search} onQuery={setSearch} />}
      <ul class="member-list" aria-label={wholeSystem ? 'Everyone in the company' : 'In this chat'}>
        {rows.map(children)}
      </ul>
      {rows.length === 0 && <EmptyState>{wholeSystem ? 'Nobody matches.' : 'Nobody else is in this chat.'}</EmptyState>}
    </>
  );
}
