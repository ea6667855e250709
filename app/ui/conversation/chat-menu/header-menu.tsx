import type { PopoverProps } from '../../controls/layers/popover.tsx';
import { Menu } from '../../controls/menus/menu.tsx';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatPanel } from '../../foundation/page-signals.ts';
import { panelTitle } from '../chat-view/details/chat-panel.ts';
import { chatMenu } from './chat-menu.ts';

export function HeaderMenu({ chat, ...popover }: { chat: Chat } & Pick<PopoverProps, 'open' | 'anchor' | 'onClose'>) {
  const details = sectionOf([{ label: panelTitle(chat), onSelect: () => (chatPanel.value = 'details') }]);
  return <Menu {...popover} label="Chat menu" placement="bottom-end" sections={[details, ...chatMenu(chat)]} />;
}
