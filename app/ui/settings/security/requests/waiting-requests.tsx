import './request-row.css';
import { useEffect } from 'preact/hooks';
import {
  type RequestOption,
  requestLabel,
  requestOptions,
  requestQuestion,
  requestReach,
  type SecurityRequestView,
} from '../../../../../common/records/security-request.ts';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useList } from '../../../controls/hooks/use-list.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { fullTime, relativeTime } from '../../../controls/time-texts.ts';
import { useNow } from '../../../controls/use-now.ts';
import { Verbatim } from '../../../controls/verbatim.tsx';
import { refuseWithoutLink } from '../../../conversation/outbox/press.ts';
import { liveList } from '../../../data/live-list.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { requestsWanted } from '../../../foundation/page-signals.ts';
import { RequestAnswers } from '../../../tasks/requests/request-answers.tsx';
import { ListState } from '../../list-state.tsx';

const requestList = liveList({
  method: 'security.requests',
  reread: ['task.upserted', 'task.removed', 'settings.updated'],
});

const sectionId = 'security-requests';

export function WaitingRequests() {
  const { data: requests, error, loading, reload } = useList(requestList);
  const wanted = requestsWanted.value;
  const count = requests.length;
  useEffect(() => {
    if (!wanted) return;
    document.getElementById(sectionId)?.scrollIntoView();
    void reload().then(() => (requestsWanted.value = false));
    // The rows that the read brings make the page longer.
    return () => document.getElementById(sectionId)?.scrollIntoView();
  }, [wanted]);

  if (!canCall('security.requests')) return null;
  return (
    <SettingsGroup
      id={sectionId}
      title="Waiting requests"
      hint="What an agent needs that is closed now. Each also waits on the Tasks page; an answer there or here counts once."
    >
      <ListState loading={loading} error={error} empty={count === 0}>
        Nothing is waiting.
      </ListState>
      {requests.map((request) => (
        <RequestRow key={request.id} request={request} onAnswered={reload} />
      ))}
    </SettingsGroup>
  );
}

function RequestRow({ request, onAnswered }: { request: SecurityRequestView; onAnswered(): unknown }) {
  const { id, summary, text = '', at } = request;
  const [busy, run] = useBusyAction();
  const now = useNow(30_000);
  const reach = requestReach(request);

  async function send({ value }: RequestOption): Promise<void> {
    await run(() => {
      refuseWithoutLink();
      return rpc.call('security.answer', { id, answer: value });
    }, 'Could not answer the request');
    await onAnswered();
  }

  return (
    <SettingsRow
      class="request-row"
      stack
      label={<span title={summary}>{requestQuestion(request)}</span>}
      hint={
        <>
          {!request.more && `${requestLabel(request)} · `}
          <span title={fullTime(at)}>{relativeTime(at, now)}</span>
        </>
      }
    >
      {reach.length > 0 && <small>{reach.join(' ')}</small>}
      <div data-answers>
        {canCall('security.answer') ? (
          <RequestAnswers
            text={text}
            pictures={request.pictures}
            options={requestOptions(request)}
            busy={busy}
            send={send}
          />
        ) : (
          <>
            {text && <Verbatim text={text} label="What is asked for" />}
            <span class="muted">Waiting for an answer on the PC</span>
          </>
        )}
      </div>
    </SettingsRow>
  );
}
