import { staysInside } from '../../../controls/listen.ts';
import './chat-details.css';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { humanId } from '../../../../../common/ids.ts';
import type { ShownSchedule } from '../../../../../common/records/schedule.ts';
import { isRepeatSpec } from '../../../../../common/schedules/schedule-spec.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { resolveZone } from '../../../../../common/time/zone.ts';
import { classes } from '../../../controls/classes.ts';
import { SearchField } from '../../../controls/fields/search-field.tsx';
import { useList } from '../../../controls/hooks/use-list.ts';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { Icon } from '../../../controls/icon.tsx';
import { Sheet } from '../../../controls/layers/dialog.tsx';
import { ListHeading, ListRow } from '../../../controls/layout/list-row.tsx';
import { lazyView } from '../../../controls/lazy.tsx';
import { type MenuSection, sectionOf } from '../../../controls/menus/menu-sections.ts';
import { MoreButton } from '../../../controls/more-button.tsx';
import { Spinner } from '../../../controls/spinner.tsx';
import { shortTime } from '../../../controls/time-texts.ts';
import { endOfChat } from '../../../data/chats/chat-ended.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { scheduleList } from '../../../data/lists.ts';
import { mayCall } from '../../../data/may-change.ts';
import { authorName } from '../../../data/organisation.ts';
import { coarsePointer, compactLayout } from '../../../foundation/layout.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { chatPanel } from '../../../foundation/page-signals.ts';
import { openNotes } from '../../../pane/tabs/open-pane.ts';
import { deleteSchedule, setScheduleActive } from '../../../tasks/schedule-actions.ts';
import { MessageHit } from '../../message-search/message-hit.tsx';
import { useMessageSearch } from '../../message-search/use-message-search.ts';
import { ScheduledMessageDialog } from '../../schedules/dialog/scheduled-message-dialog.tsx';
import { scheduleLevelLabel } from '../../schedules/schedule-edit-params.ts';
import { isEditableMessageSchedule } from '../../schedules/schedule-form.ts';
import { bySchedule } from '../../schedules/schedule-lists.ts';
import { scheduleRuleText } from '../../schedules/schedule-phrase.ts';
import { ScheduleTiming } from '../../schedules/schedule-timing.tsx';
import { editScheduleInComposer } from '../composer/schedule/open-schedule-mode.ts';
import { closeDetails, panelTitle } from './chat-panel.ts';
import { DetailsRow } from './details-row.tsx';
import { ChatMembersSection } from './members/chat-members-section.tsx';
import { TelegramSection } from './telegram/telegram-section.tsx';

const LazyTaskFacts = lazyView(async () => (await import('../../../tasks/thread/task-facts-panel.tsx')).TaskFactsPanel);

const scheduleKinds = {
  message: { icon: 'chat-text', label: 'Send later' },
  reminder: { icon: 'bell', label: 'Reminder' },
} as const;

/** Beside the chat, or on a phone over it. */
export function ChatDetailsPanel({ chat }: { chat: Chat }) {
  const title = panelTitle(chat);
  /** Where the keyboard was before, such as in the composer. */
  const cameFrom = useRef<HTMLElement | null>(null);
  if (compactLayout.value)
    return (
      <Sheet open title={title} onClose={closeDetails}>
        <ChatDetails chat={chat} />
      </Sheet>
    );

  function onFocusIn(event: FocusEvent): void {
    if (event.relatedTarget instanceof HTMLElement && !staysInside(event)) cameFrom.current = event.relatedTarget;
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    closeDetails();
    cameFrom.current?.focus();
  }

  return (
    <aside class="chat-details-panel" aria-label={title} onFocusIn={onFocusIn} onKeyDown={onKeyDown}>
      <ChatDetails chat={chat} />
    </aside>
  );
}

function ChatDetails({ chat }: { chat: Chat }) {
  const [search, setSearch] = useState('');
  const query = search.trim();
  const searches = chatPanel.value === 'search';
  // The next wish to search takes the focus again.
  useLayoutEffect(() => void (searches && (chatPanel.value = 'details')), [searches]);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || !search) return;
    event.preventDefault();
    event.stopPropagation();
    setSearch('');
  }

  return (
    <div class="chat-details">
      {chat.task && !query && <LazyTaskFacts roomId={chat.id} />}
      <SearchField
        label="Search this chat's messages"
        placeholder="Search messages"
        query={search}
        onQuery={setSearch}
        onKeyDown={onKeyDown}
        takesFocus={searches}
      />
      {query.length >= 2 && <ChatMessageSearch conversationId={chat.id} query={query} />}
      {!query && <ChatMembersSection chat={chat} />}
      {!query && canCall('notes.meta') && <ChatNotesSection conversationId={chat.id} />}
      {!query && canCall('schedules.list') && <ChatSchedulesSection chat={chat} />}
      {!query && mayCall(chat, 'bridges.list') && <TelegramSection key={chat.id} chat={chat} />}
    </div>
  );
}

function ChatMessageSearch({ conversationId, query }: { conversationId: string; query: string }) {
  const { items: hits, error, waiting, showMore } = useMessageSearch(query, conversationId);
  return (
    <section aria-label="Messages">
      <ListHeading>Messages</ListHeading>
      {waiting && <Spinner size={16} />}
      {(error || hits?.length === 0) && <small role="status">{error ?? 'No messages found.'}</small>}
      {hits?.map((hit) => (
        <MessageHit key={hit.message.id} hit={hit} query={query} />
      ))}
      {showMore && <MoreButton onClick={showMore} />}
    </section>
  );
}

function ChatNotesSection({ conversationId }: { conversationId: string }) {
  const { data: notes, reload } = useLoad(() => rpc.call('notes.meta', { conversationId }), [conversationId]);
  useEffect(
    () => rpc.on('notes.updated', (updated) => updated.conversationId === conversationId && reload()),
    [conversationId],
  );
  const facts = notes?.version
    ? [notes.updatedBy && authorName(notes.updatedBy), notes.updatedAt && shortTime(notes.updatedAt)]
    : [];
  return (
    <section>
      <ListRow
        icon="file-text"
        label="Notes"
        hint={facts.filter(Boolean).join(' · ')}
        onClick={() => openNotes(conversationId)}
      />
    </section>
  );
}

function ChatSchedulesSection({ chat }: { chat: Chat }) {
  const { data, error, loading } = useList(scheduleList);
  const [edited, setEdited] = useState<ShownSchedule>();
  const schedules = data.filter((schedule) => schedule.conversationId === chat.id).sort(bySchedule);
  const hasComposer = canCall('messages.send') && !endOfChat(chat);
  const note =
    schedules.length > 0
      ? !coarsePointer.value && canCall('schedules.update') && 'Right-click a row to pause, edit or delete it.'
      : `Nothing scheduled.${hasComposer && canCall('messages.schedule') ? ' Use Schedule… in the composer, or ask an agent.' : ''}`;

  /** The person's own in the composer, where it can hold them. */
  function edit(schedule: ShownSchedule): void {
    const fits = hasComposer && isEditableMessageSchedule(schedule, Date.now(), resolveZone());
    if (!fits || !editScheduleInComposer(schedule)) setEdited(schedule);
    else if (compactLayout.value) chatPanel.value = null;
  }

  return (
    <section aria-label="Scheduled">
      <ListHeading>Scheduled</ListHeading>
      <ul>
        {schedules.map((schedule) => (
          <ScheduleRow key={schedule.id} schedule={schedule} onEdit={() => edit(schedule)} />
        ))}
      </ul>
      {loading ? <Spinner size={16} /> : <small>{error ?? note}</small>}
      <ScheduledMessageDialog target={edited && { edit: edited }} onClose={() => setEdited(undefined)} />
    </section>
  );
}

function ScheduleRow({ schedule, onEdit }: { schedule: ShownSchedule; onEdit(): void }) {
  const { title, kind, spec, ownerId, active } = schedule;
  const { icon, label } = scheduleKinds[kind] ?? scheduleKinds.message;
  const meta = presentTexts([scheduleLevelLabel(schedule), ownerId !== humanId && authorName(ownerId)]).join(' · ');
  return (
    <DetailsRow
      name={title}
      class={classes('schedule', !active && 'paused')}
      lead={<Icon name={icon} title={label} />}
      menu={scheduleMenu(schedule, onEdit)}
    >
      <b>{title}</b>
      {isRepeatSpec(spec) && <small>{scheduleRuleText(spec)}</small>}
      {meta && <small>{meta}</small>}
      <ScheduleTiming schedule={schedule} />
    </DetailsRow>
  );
}

function scheduleMenu(schedule: ShownSchedule, onEdit: () => void): MenuSection {
  const { active } = schedule;
  const canUpdate = canCall('schedules.update');
  return sectionOf([
    canUpdate && { label: active ? 'Pause' : 'Resume', onSelect: () => setScheduleActive(schedule, !active) },
    canUpdate && { label: 'Edit', onSelect: onEdit },
    canCall('schedules.delete') && { label: 'Delete', danger: true, onSelect: () => deleteSchedule(schedule) },
  ]);
}
