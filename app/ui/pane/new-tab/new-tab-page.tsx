import './new-tab-page.css';
import { useRef, useState } from 'preact/hooks';
import { chatGroup, compareChatRecency } from '../../../../common/chats/chat-list-rules.ts';
import { listPart } from '../../../../common/list-part.ts';
import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { EmptyState } from '../../controls/empty-state.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { ListRow } from '../../controls/layout/list-row.tsx';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { MoreButton } from '../../controls/more-button.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { shortTime } from '../../controls/time-texts.ts';
import { showMessage } from '../../conversation/show-message.ts';
import { chatList, chatsById, currentChatId } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { companyPcs } from '../../data/company-pcs.ts';
import { deviceList } from '../../data/devices.ts';
import { openBrowserList } from '../../data/lists.ts';
import { chatNames, deviceNames } from '../../data/namesakes.ts';
import { activeAgentList, authorName } from '../../data/organisation.ts';
import { isOwnPc } from '../../data/whose-pcs.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall, isAllowed } from '../../foundation/link/session.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { openFileTab } from '../contents/open-tabs.ts';
import { customPages } from '../contents/page/custom-pages.ts';
import { PaneWaiting } from '../contents/pane-content.tsx';
import { pathMenu } from '../contents/path-menu.ts';
import { usePaneSpace } from '../pane-space.ts';
import { openNotes, openPane } from '../tabs/open-pane.ts';
import type { PaneEntry } from '../tabs/workspace-tab.ts';
import { useKeptFocus } from '../use-kept-focus.ts';

const chatsAtOnce = 40;

/** What the new tab `id` can become. */
export function NewTabPage({ id }: { id: string }) {
  const space = usePaneSpace();
  const list = useRef<HTMLElement>(null);
  const [choosing, setChoosing] = useState<'Notes' | 'Agents' | 'Apps'>();
  useKeptFocus(list, 'button');

  const become = (entry: PaneEntry) => openPane(entry, { replace: id, space });
  const openChatNotes = (conversationId: string) => openNotes(conversationId, { replace: id, space });
  const openFiles = async (device?: string) =>
    become({ kind: 'folder', path: (await rpc.call('system.root', { device })).workspace, device });
  const chatId = currentChatId.value;

  if (choosing)
    return (
      <nav key={choosing} class="new-tab-page" aria-label={choosing} ref={list}>
        <ListRow icon="caret-left" label={<b>{choosing}</b>} onClick={() => setChoosing(undefined)} />
        {choosing === 'Notes' && <NewTabNotesChats onChoose={openChatNotes} />}
        {choosing === 'Agents' && <NewTabAgents onChoose={(agentId) => become({ kind: 'agent', agentId })} />}
        {choosing === 'Apps' && <NewTabApps />}
      </nav>
    );
  return (
    <nav key="main" class="new-tab-page" aria-label="Open in this tab" ref={list}>
      {!compactLayout.value && canCall('tasks.list') && (
        <ListRow icon="list-checks" label="Tasks" onClick={() => become({ kind: 'tasks' })} />
      )}
      <ListRow icon="file-text" label="Notes" onClick={() => (chatId ? openChatNotes(chatId) : setChoosing('Notes'))} />
      {canCall('media.list') && <ListRow icon="image" label="Media" onClick={() => become({ kind: 'media' })} />}
      {canCall('blocks.apps') && (
        <ListRow icon="app-window" label="Apps from agents" onClick={() => setChoosing('Apps')} />
      )}
      {canCall('files.listPath') && (
        <ListRow
          icon="folder"
          label="Files"
          onClick={() => runOrNotify(() => openFiles(), 'Could not open the folder')}
        />
      )}
      {canCall('files.listPath') && <NewTabOtherPcs onChoose={openFiles} />}
      {canCall('computer.preview') && (
        <ListRow icon="monitor" label="Screen" onClick={() => become({ kind: 'screen' })} />
      )}
      {isAllowed('browser.list') && <ListRow icon="users-three" label="Agents" onClick={() => setChoosing('Agents')} />}
      {isPcWindow && <NewTabPages onChoose={(name) => become({ kind: 'page', name })} />}
    </nav>
  );
}

/** Each leads to the folder that agents write to on that PC. */
function NewTabOtherPcs({ onChoose }: { onChoose(device: string): Promise<void> }) {
  const pcs = companyPcs(deviceList.use()).filter((pc) => isOwnPc(pc) && !pc.self);
  const names = deviceNames(pcs);
  return (
    <>
      {pcs.map(({ id, name, status }) => (
        <ListRow
          key={id}
          icon="folder"
          label={`Files on ${names.get(id) ?? name}`}
          hint={status === 'online' ? undefined : 'Offline'}
          onClick={() => runOrNotify(() => onChoose(id), `Could not open ${name}`)}
        />
      ))}
    </>
  );
}

/** What agents made. */
function NewTabPages({ onChoose }: { onChoose(name: string): void }) {
  return (
    <>
      {customPages.use().map(({ name, path }) => (
        <NewTabPageRow key={name} name={name} path={path} onClick={() => onChoose(name)} />
      ))}
    </>
  );
}

function NewTabPageRow({ name, path, onClick }: { name: string; path: string; onClick(): void }) {
  const space = usePaneSpace();
  const openFile = { label: 'Open file', onSelect: () => openFileTab({ path }, { space }) };
  const menu = useContextMenu(() => [{ items: [openFile] }, ...pathMenu({ path })]);
  return (
    <div {...menu}>
      <ListRow icon="app-window" label={name} onClick={onClick} />
    </div>
  );
}

function NewTabNotesChats({ onChoose }: { onChoose(chatId: string): void }) {
  const [count, setCount] = useState(chatsAtOnce);
  const { items: chats, more } = listPart(chatList.value.filter(chatGroup).sort(compareChatRecency), count);
  if (chats.length === 0) return <EmptyState>No chats yet.</EmptyState>;
  return (
    <>
      {[...chatNames(chats)].map(([id, name]) => (
        <ListRow key={id} icon="file-text" label={name} onClick={() => onChoose(id)} />
      ))}
      {more && <MoreButton onClick={() => setCount(count + chatsAtOnce)} />}
    </>
  );
}

/** Each leads to the agent's own browser. */
function NewTabAgents({ onChoose }: { onChoose(agentId: string): void }) {
  const browsing = new Map(openBrowserList.use().map(({ agentId, pc }) => [agentId, pc ? ` on ${pc}` : '']));
  const agents = activeAgentList.value;
  if (agents.length === 0) return <EmptyState>No agents yet.</EmptyState>;
  return (
    <>
      {agents.map(({ id, name, role }) => (
        <ListRow
          key={id}
          lead={<AgentAvatar agentId={id} size={20} />}
          label={name}
          hint={browsing.has(id) ? `Browsing now${browsing.get(id)}` : role}
          onClick={() => onChoose(id)}
        />
      ))}
    </>
  );
}

/** The mini-apps that agents have made. Each leads to its line, in whichever chat or task it stands. */
function NewTabApps() {
  const { data: apps, error } = useLoad(() => rpc.call('blocks.apps'), []);
  if (!apps) return <PaneWaiting label="Loading apps" error={error} />;
  if (apps.length === 0) return <EmptyState>No apps yet. Ask an agent to make one.</EmptyState>;
  return (
    <>
      {apps.map(({ messageId, blockIndex, conversationId, title, authorId, createdAt }) => {
        const chat = chatsById.get(conversationId);
        return (
          <ListRow
            key={`${messageId}:${blockIndex}`}
            icon="app-window"
            label={title || (chat && chatTitle(chat)) || 'App'}
            hint={`${authorName(authorId)} · ${shortTime(createdAt)}`}
            onClick={() => showMessage(conversationId, messageId)}
          />
        );
      })}
    </>
  );
}
