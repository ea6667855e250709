import { Fragment } from 'preact';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { dayHeading } from '../../../controls/time-texts.ts';
import type { Line } from '../../../data/lines/line.ts';
import { MessageRow } from './message-row/message-row.tsx';
import { StatusGroup } from './status-group.tsx';
import { timelineItems } from './timeline-items.ts';

export function Timeline({ lines, unread }: { lines: readonly Line[]; unread?: { firstId: string; count: number } }) {
  return (
    <>
      {timelineItems(lines).map(({ first, lines, opensDay }) => (
        <Fragment key={first.id}>
          {opensDay && <p class="day-heading">{dayHeading(first.createdAt)}</p>}
          {unread && lines.some(({ id }) => id === unread.firstId) && <UnreadDivider count={unread.count} />}
          {first.kind === 'status' ? <StatusGroup lines={lines} /> : <MessageRow message={first} />}
        </Fragment>
      ))}
    </>
  );
}

function UnreadDivider({ count }: { count: number }) {
  return (
    <div class="unread-divider">
      <hr aria-label={countOf(count, 'new message')} />
      <span aria-hidden="true">New messages</span>
    </div>
  );
}
