import { useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { reportNumber } from '../../../../common/feedback/feedback-report.ts';
import type { InboxReport } from '../../../../common/records/inbox-report.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { weekMs } from '../../../../common/time/durations.ts';
import { dayMonth } from '../../../../common/time/format-time.ts';
import { Button } from '../../controls/button.tsx';
import { EmptyState } from '../../controls/empty-state.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { fullTime } from '../../controls/time-texts.ts';
import { bytesOfBase64 } from '../../data/files/base64.ts';
import { saveBlob } from '../../data/files/save-stored-file.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { markLabels } from './use-inbox.ts';

/** One report, as somebody out there wrote it: shown as text alone. */
export function ReportPane({ report }: { report?: InboxReport }) {
  return (
    <section class="report stack" aria-label="Selected feedback">
      {report ? <Report key={report.id} report={report} /> : <EmptyState>Select a report to read it.</EmptyState>}
    </section>
  );
}

function Report({ report }: { report: InboxReport }) {
  const { id, client, text, images = [], files = [], clientDiagnostics, diagnostics } = report;
  return (
    <>
      <small>{factsOf(report)}</small>
      {client && <small>{client}</small>}
      <p>{text}</p>
      {images.map((_, index) => {
        const name = images.length > 1 ? `Feedback image ${index + 1} of ${images.length}` : 'Feedback image';
        return <ReportImage key={name} id={id} index={index} name={name} />;
      })}
      {files.map((file, index) => (
        <ReportFile key={`${index} ${file.name}`} id={id} index={index} {...file} />
      ))}
      <Details title="Crash report" text={clientDiagnostics} open />
      <Details title="Diagnostics" text={diagnostics} />
    </>
  );
}

function factsOf(report: InboxReport): string {
  const { id, createdAt, client, appVersion, os, company, dictated, task, fromAgent, kind, handled } = report;
  return presentTexts([
    `No. ${reportNumber(id)}`,
    fullTime(createdAt),
    appVersion && `${client ? 'via PC ' : ''}${appVersion}`,
    os,
    company,
    dictated && 'dictated',
    task,
    fromAgent && `Agent report${kind ? ` (${kind})` : ''}`,
    handled && markLabels[handled.as],
    handled && `goes ${dayMonth(handled.at + weekMs, undefined)}`,
  ]).join(' · ');
}

function ReportImage({ id, index, name }: { id: string; index: number; name: string }) {
  const { data, error } = useLoad(() => rpc.call('feedback.inboxImage', { id, index }), [id, index]);
  if (!data) return <small role={error ? 'alert' : undefined}>{error ?? 'Loading image…'}</small>;
  return <img src={`data:${data.mime};base64,${data.dataBase64}`} alt={name} />;
}

interface ReportFileProps {
  id: string;
  index: number;
  name: string;
  mime: string;
  size: number;
}

function ReportFile({ id, index, name, mime, size }: ReportFileProps) {
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState('');

  async function save(): Promise<void> {
    setBusy(true);
    setFailure('');
    try {
      const file = await rpc.call('feedback.inboxFile', { id, index });
      saveBlob(new Blob([bytesOfBase64(file.dataBase64)]), file.name);
    } catch (error) {
      setFailure(errorText(error));
    }
    setBusy(false);
  }

  return (
    <div>
      <div class="line" title={`${name} · ${mime}`}>
        <span class="ellipsis">{name}</span>
        <span class="count">{byteSizeText(size)}</span>
        <Button busy={busy} onClick={save}>
          Save
        </Button>
      </div>
      {failure && (
        <small role="alert" class="toned tone-error">
          {failure}
        </small>
      )}
    </div>
  );
}

function Details({ title, text, open }: { title: string; text?: string; open?: boolean }) {
  if (!text) return null;
  return (
    <details open={open}>
      <summary>{title}</summary>
      <pre>{text}</pre>
    </details>
  );
}
