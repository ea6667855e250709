import './rail.css';
import { OwnAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { IconButton } from '../../controls/button.tsx';
import { preferences } from '../../data/settings.ts';
import { canCall } from '../../foundation/link/session.ts';
import { openLastChat } from '../../foundation/routes/last-chat.ts';
import { toggleSidebar } from './toggle-sidebar.ts';

export function Rail() {
  return (
    <nav class="rail" aria-label="Main">
      <header>
        {canCall('settings.update') && (
          <IconButton
            icon="sidebar-simple"
            iconSize={18}
            label={preferences.value.sidebarOpen ? 'Hide sidebar' : 'Show sidebar'}
            onClick={toggleSidebar}
          />
        )}
      </header>
      <IconButton
        icon="chat-circle"
        iconSize={18}
        label="Chats"
        pressed
        aria-current="page"
        data-nav="chats"
        onClick={() => openLastChat()}
      />
      <OwnAvatar size={26} />
    </nav>
  );
}
