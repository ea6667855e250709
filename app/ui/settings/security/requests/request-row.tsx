import { useState } from 'preact/hooks';
import {
  type RequestChoice,
  type RequestPlace,
  requestLabel,
  requestOptions,
  requestReach,
  type SecurityRequestView,
} from '../../../../../common/records/security-request.ts';
import { Button } from '../../../controls/button.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { fullTime, relativeTime } from '../../../controls/time-texts.ts';
import { useNow } from '../../../controls/use-now.ts';
import { Verbatim } from '../../../controls/verbatim.tsx';
import { isOpenHere } from '../../../data/tasks/open-choices.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import './request-row.css';

const variants = { once: 'primary', setting: 'secondary', place: 'secondary', decline: 'ghost' } as const;

interface RequestAnswer {
  value: RequestChoice;
  label: string;
  title?: string;
}

export function RequestRow({ request, onAnswered }: { request: SecurityRequestView; onAnswered(): unknown }) {
  const { id, agentName, forPeople, summary, text, at } = request;
  const [sending, setSending] = useState<RequestChoice>();
  const now = useNow(30_000);
  const reach = requestReach(request);

  async function send(answer: RequestChoice): Promise<void> {
    setSending(answer);
    await runOrNotify(() => rpc.call('security.answer', { id, answer }), 'Could not answer the request');
    await onAnswered();
    setSending(undefined);
  }

  const answers = requestAnswers(request).filter(({ value }) => isOpenHere(value));
  const buttons = answers.map(({ value, label, title }) => (
    <Button
      key={value}
      variant={variants[value]}
      title={title}
      busy={sending === value}
      disabled={sending !== undefined}
      onClick={() => send(value)}
    >
      {label}
    </Button>
  ));
  return (
    <SettingsRow
      class="request-row"
      stack
      label={
        <>
          {agentName}
          {forPeople && ` (for ${forPeople})`} <span title={summary}>{summary}</span>
        </>
      }
      hint={
        <>
          {!request.more && `${requestLabel(request)} · `}
          <span title={fullTime(at)}>{relativeTime(at, now)}</span>
        </>
      }
    >
      {text && <Verbatim text={text} label="What is asked for" />}
      {reach.length > 0 && <small>{reach.join(' ')}</small>}
      <div class="line wrap" data-answers>
        {canCall('security.answer') ? buttons : <span class="muted">Waiting for an answer on the PC</span>}
      </div>
    </SettingsRow>
  );
}

/** A folder alone is named by its last part; the tooltip has the whole path. */
function requestAnswers(request: SecurityRequestView): RequestAnswer[] {
  const { place, more } = request;
  return requestOptions(request).map((option) =>
    place && !more && option.value === 'place'
      ? { ...option, label: `Always: ${placeName(place)}`, title: place.value }
      : option,
  );
}

function placeName({ kind, value }: RequestPlace): string {
  return (kind === 'folder' && value.split(/[\\/]/).findLast(Boolean)) || value;
}
