import type { InboxReport } from '../../../../common/records/inbox-report.ts';
import { EmptyState } from '../../controls/empty-state.tsx';
import { ListRow } from '../../controls/layout/list-row.tsx';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { fullTime } from '../../controls/time-texts.ts';
import { type Inbox, markLabels } from './use-inbox.ts';

export function ReportList({ inbox }: { inbox: Inbox }) {
  const { reports, busy } = inbox;
  return (
    <section class="reports" aria-label="Feedback reports">
      {reports.map((report) => (
        <ReportRow key={report.id} report={report} inbox={inbox} />
      ))}
      {reports.length === 0 && <EmptyState>{busy ? 'Loading reports…' : 'No reports yet.'}</EmptyState>}
    </section>
  );
}

function ReportRow({ report, inbox }: { report: InboxReport; inbox: Inbox }) {
  const { id, text, createdAt, handled } = report;
  const { busy: disabled, select, mark, remove } = inbox;
  const marks = handled
    ? [{ label: 'Clear mark', disabled, onSelect: () => mark(id, null) }]
    : [
        { label: 'Mark done', disabled, onSelect: () => mark(id, 'done') },
        { label: 'Not relevant', disabled, onSelect: () => mark(id, 'irrelevant') },
      ];
  const menu = useContextMenu(() => [
    sectionOf([
      { label: 'Read', onSelect: () => select(id) },
      ...marks,
      { label: 'Delete', danger: true, disabled, onSelect: () => remove(id) },
    ]),
  ]);
  return (
    <ListRow
      label={text}
      hint={[fullTime(createdAt), handled && markLabels[handled.as]].filter(Boolean).join(' · ')}
      title={text}
      aria-pressed={inbox.selected?.id === id}
      {...menu}
      onClick={() => select(id)}
    />
  );
}
