import { Fragment } from 'preact';
import type { LineReceipt } from '../../../../../common/chats/method-answers.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { dayHeading } from '../../../controls/time-texts.ts';
import { activeMembers } from '../../../data/chats/chat-members.ts';
import { chatsById } from '../../../data/chats/chat-store.ts';
import type { Line } from '../../../data/lines/line.ts';
import { MessageRow } from './message-row/message-row.tsx';
import { hintsByAnswer } from './message-row/model-tags.ts';
import { StatusGroup } from './status/status-group.tsx';
import { begunOf, type SteadyDrafts } from './steady-drafts.ts';
import { isPlainStatus, timelineItems } from './timeline-items.ts';

interface TimelineProps {
  lines: readonly Line[];
  receipts: Record<string, LineReceipt>;
  unread?: { firstId: string; count: number };
  drafts: SteadyDrafts;
}

export function Timeline({ lines, receipts, unread, drafts }: TimelineProps) {
  const chat = chatsById.get(lines[0]?.conversationId ?? '');
  const hints = hintsByAnswer(lines, chat ? activeMembers(chat) : []);
  return (
    <>
      {timelineItems(drafts.arrange(lines)).map(({ first, lines, opensDay }) => (
        <Fragment key={drafts.keyOf(first)}>
          {opensDay && <DayHeading at={begunOf(first)} />}
          {unread && lines.some(({ id }) => id === unread.firstId) && <UnreadDivider count={unread.count} />}
          {isPlainStatus(first) ? (
            <StatusGroup lines={lines} />
          ) : (
            <MessageRow message={first} suggested={hints.get(first.id)} held={receipts[first.id]} />
          )}
        </Fragment>
      ))}
    </>
  );
}

function DayHeading({ at }: { at: number }) {
  return <p class="day-heading">{dayHeading(at)}</p>;
}

function UnreadDivider({ count }: { count: number }) {
  return (
    <div class="unread-divider">
      <hr aria-label={countOf(count, 'new message')} />
      <span aria-hidden="true">New messages</span>
    </div>
  );
}
