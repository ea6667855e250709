import { signal } from '@preact/signals';
import type { Cell, SearchState } from '../../frame/header/cells.ts';
import { searchCell } from '../../frame/header/cells.ts';
import type { HeaderProps } from '../../frame/header/frame-header.tsx';
import { canStartChats, startNewChat } from '../../frame/overlays/overlays.ts';

export const chatSearchState = signal({ open: false, query: '' });

export function chatsHeader(): HeaderProps {
  const change = (part: { open: boolean } | { query: string }) =>
    (chatSearchState.value = { ...chatSearchState.peek(), ...part });
  const search: SearchState = {
    ...chatSearchState.value,
    label: 'Search chats and people',
    placeholder: 'Name, role or chat',
    onQuery: (query) => change({ query }),
    onOpenChange: (open) => change({ open }),
  };
  const newChat: Cell[] = canStartChats()
    ? [{ id: 'new-chat', icon: 'plus', label: 'New chat', onClick: startNewChat }]
    : [];
  return { title: 'Chats', search, cells: [searchCell(search), ...newChat] };
}
