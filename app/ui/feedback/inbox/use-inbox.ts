import { signal } from '@preact/signals';
import { useEffect, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import type { InboxReport, ReportMark } from '../../../../common/records/inbox-report.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { pcText } from '../../foundation/pc-text.ts';

export const markLabels: Record<ReportMark, string> = { done: 'Done', irrelevant: 'Not relevant' };

/** It outlives the dialog. */
const selectedId = signal<string | undefined>(undefined);

export type Inbox = ReturnType<typeof useInbox>;

/** The reports on this PC. Each opening fetches the new ones, and one thing is done at a time. */
export function useInbox() {
  const [reports, setReports] = useState<InboxReport[]>([]);
  const [busy, setBusy] = useState(false);
  const [note, setNote] = useState({ text: '', failed: false });
  const running = useRef(false);

  async function list(): Promise<void> {
    const listed = await rpc.call('feedback.inboxList');
    // Reports that arrive now must not change what is being read, or deleted.
    if (!listed.some(({ id }) => id === selectedId.peek())) selectedId.value = listed[0]?.id;
    setReports(listed);
  }

  async function run(work: () => Promise<string>): Promise<void> {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    try {
      const text = await work();
      setNote({ text, failed: false });
    } catch (error) {
      setNote({ text: errorText(error), failed: true });
    }
    running.current = false;
    setBusy(false);
  }

  const refresh = () =>
    run(async () => {
      setNote({ text: 'Fetching reports…', failed: false });
      await list();
      const { total, unreadable, more } = await rpc.call('feedback.inboxFetch');
      await list();
      return [
        `${countOf(total, 'report')}.`,
        ...(unreadable > 0 ? [`${unreadable} could not be opened.`] : []),
        ...(more ? ['More waiting – Refresh takes the next.'] : []),
      ].join(' ');
    });

  const remove = (id: string) =>
    run(async () => {
      await rpc.call('feedback.inboxRemove', { id });
      await list();
      return pcText('Deleted from this PC.');
    });

  const mark = (id: string, as: ReportMark | null) =>
    run(async () => {
      await rpc.call('feedback.inboxMark', { id, as });
      await list();
      return as ? pcText(`Marked ${markLabels[as].toLowerCase()}. It goes from this PC in 7 days.`) : 'Mark cleared.';
    });

  useEffect(() => void refresh(), []);

  const selected = reports.find(({ id }) => id === selectedId.value);
  return { reports, selected, select: (id: string) => (selectedId.value = id), busy, note, refresh, remove, mark };
}
