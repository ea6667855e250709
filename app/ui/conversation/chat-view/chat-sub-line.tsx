import { humanId } from '../../../../common/ids.ts';
import { waitText } from '../../../../common/org/line-waits.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { classes } from '../../controls/classes.ts';
import { Lazy, lazyView } from '../../controls/lazy.tsx';
import { activeMembers, chatPartner } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { agentLine, companyIsAway } from '../../data/company-pcs.ts';
import {
  activeAgentsById,
  allAgentsById,
  authorName,
  awaitedName,
  chatRunAgents,
  runsInChat,
} from '../../data/organisation.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { connectionFacts } from '../../frame/connection/connection-facts.ts';
import { connectionText } from '../../frame/connection/connection-text.ts';
import { roomAsks } from '../ask-strip/room-asks.ts';
import { showMessage } from '../show-message.ts';
import { anyLiveRunOpen, isCrowd, toggleLiveRuns } from './live-bar/open-live-runs.ts';

const LazyColleagueLine = lazyView(async () => (await import('./colleague-line.tsx')).ColleagueLine);
const lineWait = new Lazy(async () => (await import('./line-wait.ts')).lineWait);
const taskSummary = new Lazy(async () => (await import('./task-summary.ts')).taskSummary);

/** Beside the chat's title: what is wrong, what waits for the person, who works, or else who is here. */
export function ChatSubLine({ chat }: { chat: Chat }) {
  const away = connectionText(connectionFacts()) ?? companyAwayText(chat) ?? pausedText(chat);
  const { conversationId = chat.id, messageId } = (chat.task && roomAsks(chat.id)[0]) || {};
  if (!away && messageId)
    return (
      <p class="ellipsis">
        <button type="button" class="link" onClick={() => showMessage(conversationId, messageId)}>
          Waits for your answer
        </button>
      </p>
    );
  const working = away ? undefined : liveLine(chat);
  // A phone's header has no room for a second target; the live bar has the same button.
  if (working && !compactLayout.value && canCall('runs.items'))
    return <ChatLiveButton chatId={chat.id} text={working} />;
  const partner = chat.task ? undefined : chatPartner(chat)?.memberId;
  if (!away && !working && partner && !allAgentsById.value.has(partner)) return <LazyColleagueLine id={partner} />;
  const note = away ?? working ?? lineWait.get()?.(chat) ?? restingLine(chat);
  return note ? (
    <p class={classes('ellipsis', away && 'away')} role={away ? 'status' : undefined} title={note}>
      {note}
    </p>
  ) : null;
}

function ChatLiveButton({ chatId, text }: { chatId: string; text: string }) {
  const runs = runsInChat(chatId);
  const runIds = isCrowd(runs) ? [chatId] : runs.map(({ runId }) => runId);
  return (
    <p class="ellipsis">
      <button type="button" title={text} aria-expanded={anyLiveRunOpen(runIds)} onClick={() => toggleLiveRuns(runIds)}>
        {text}
      </button>
    </p>
  );
}

function companyAwayText({ ofCompany }: Chat): string | undefined {
  return ofCompany && companyIsAway.value ? waitText('companyAway') : undefined;
}

function pausedText(chat: Chat): string | undefined {
  const agent = activeAgentsById.value.get(chatPartner(chat)?.memberId ?? '');
  return agent?.status === 'paused' ? waitText('paused') : undefined;
}

function liveLine(chat: Chat): string | undefined {
  const names = chatRunAgents(chat.id).map(authorName);
  const [name, ...others] = names;
  if (!name || !rpc.isOpen) return undefined;
  if (others.length > 0) return `${names.length} at work`;
  const awaited = runsInChat(chat.id).map(awaitedName);
  const waits = awaited.every(Boolean) && `waits for ${awaited[0]}`;
  if (chatPartner(chat)) return waits || 'working';
  return `${name} ${waits || 'is working'}`;
}

function restingLine(chat: Chat): string | undefined {
  const id = chatPartner(chat)?.memberId;
  if (chat.task) return taskSummary.get()?.(chat.id) ?? 'Task';
  const agent = allAgentsById.value.get(id ?? '');
  if (agent) return agentLine(agent);
  const others = activeMembers(chat).filter(({ memberId }) => memberId !== humanId);
  return countOf(others.length, others.every(({ kind }) => kind === 'agent') ? 'agent' : 'member');
}
