import { useEffect, useState } from 'preact/hooks';
import { isOpenTask, rootTaskId } from '../../../../common/tasks/task-state.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { Button } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { MarkdownView } from '../../controls/markdown/markdown-view.tsx';
import { MessageList } from '../../conversation/chat-view/message-list/message-list.tsx';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { holdLines, loadLinesOnce } from '../../data/lines/lines-store.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { decliningId } from '../actions/todo-rules.ts';
import { pageNow } from '../board/page-clock.ts';
import { TaskGlyph } from '../chip/task-chip.tsx';
import { isAskedIn, isPersonTask, taskOwner } from '../task-rules.ts';
import { doneText, taskTimeText, taskWho } from '../task-texts.ts';
import { TodoTools } from '../todo/todo-tools.tsx';
import { holdUpText } from '../work-state.ts';
import { ChecklistSection } from './checklist-section.tsx';
import { DoneWhen, FactsActions, PlanSummary, TaskAge } from './facts.tsx';
import { TimeChip } from './time-chip.tsx';

export function PartRow({ part, open, onToggle }: { part: TaskRecord; open: boolean; onToggle(): void }) {
  const declining = decliningId.value === part.id;
  const answeredHere = isPersonTask(part) && (declining || !isAskedIn(part, rootTaskId(part)));
  return (
    <div class={classes('part', !isOpenTask(part) && 'closed')}>
      <button type="button" class="list-row" aria-expanded={open} onClick={onToggle}>
        <TaskGlyph status={part.status} running={part.running} size={16} />
        <span class="grow">
          <span class="title">{part.title}</span>
          <small>{presentTexts([taskWho(taskOwner(part)), partSubText(part)]).join(' · ')}</small>
          <PlanSummary task={part} />
        </span>
      </button>
      {open && (
        <div class="stack">
          {part.assigneeKind === 'human' && isOpenTask(part) && (
            <div>
              <TimeChip task={part} />
            </div>
          )}
          <TaskAge task={part} />
          {part.notes && <MarkdownView text={part.notes} />}
          <DoneWhen task={part} />
          <ChecklistSection task={part} />
          {answeredHere && (part.widget || !isOpenTask(part) || declining) && <TodoTools task={part} />}
          <FactsActions task={part} />
          {chatsById.has(part.id) && <EarlierLines chatId={part.id} />}
        </div>
      )}
    </div>
  );
}

function partSubText(part: TaskRecord): string | undefined {
  const [now, zone] = [pageNow(), pageTimeZone.value];
  if (!isOpenTask(part)) return part.status === 'done' ? doneText(part, now, zone) : 'dropped';
  return holdUpText(part, now, zone) ?? taskTimeText(part, now, zone)?.text;
}

/** The room that a part had while it was a task of its own. */
function EarlierLines({ chatId }: { chatId: string }) {
  const [open, setOpen] = useState(false);
  const { loading, error } = useLoad(async () => open && loadLinesOnce(chatId), [chatId, open]);
  useEffect(() => (open ? holdLines(chatId) : undefined), [chatId, open]);
  return (
    <div>
      <Button
        variant="ghost"
        icon={open ? 'caret-down' : 'caret-right'}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        Earlier lines
      </Button>
      {error && <p role="alert">The earlier lines could not be loaded</p>}
      {open && !error && (
        <div class="earlier">
          <MessageList conversationId={chatId} loading={loading} />
        </div>
      )}
    </div>
  );
}
