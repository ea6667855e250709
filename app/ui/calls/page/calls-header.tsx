import { signal } from '@preact/signals';
import { IconButton } from '../../controls/button.tsx';
import { compactLayout } from '../../foundation/layout.ts';
import { keptSearch, searchCell } from '../../frame/header/cells.ts';
import type { HeaderProps } from '../../frame/header/frame-header.tsx';
import { canEnterCalls } from '../enter/enter-call.ts';

export const callSearch = signal({ open: false, query: '' });
/** The button at which the call sheet stands; none while it is closed. */
export const newCallAnchor = signal<HTMLElement | null>(null);

export function callsHeader(): HeaderProps {
  const search = keptSearch(callSearch, { label: 'Search calls', placeholder: 'Name of a chat' });
  const newCall = canEnterCalls() ? [{ id: 'new-call', slot: <NewCallButton /> }] : [];
  return { title: 'Calls', search, cells: [searchCell(search), ...newCall] };
}

function NewCallButton() {
  const open = newCallAnchor.value !== null;
  return (
    <IconButton
      class="frame-header-button"
      icon="phone-plus"
      iconSize={compactLayout.value ? 20 : 18}
      label="New call"
      aria-haspopup="dialog"
      aria-expanded={open}
      onClick={toggleNewCall}
    />
  );
}

export function toggleNewCall({ currentTarget }: { currentTarget: HTMLElement }): void {
  newCallAnchor.value = newCallAnchor.peek() ? null : currentTarget;
}
