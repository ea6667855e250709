import { signal } from '@preact/signals';
import { type Cell, keptSearch, searchCell } from '../../frame/header/cells.ts';
import type { HeaderProps } from '../../frame/header/frame-header.tsx';
import { canStartChats, startNewChat } from '../../frame/overlays/overlays.ts';

export const chatSearchState = signal({ open: false, query: '' });

export function chatsHeader(): HeaderProps {
  const search = keptSearch(chatSearchState, { label: 'Search chats and people', placeholder: 'Name, role or chat' });
  const newChat: Cell[] = canStartChats()
    ? [{ id: 'new-chat', icon: 'plus', label: 'New chat', onClick: startNewChat }]
    : [];
  return { title: 'Chats', search, cells: [searchCell(search), ...newChat] };
}
