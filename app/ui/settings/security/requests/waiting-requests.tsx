import { useEffect } from 'preact/hooks';
import { useList } from '../../../controls/hooks/use-list.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { liveList } from '../../../data/live-list.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { requestsWanted } from '../../../foundation/page-signals.ts';
import { ListState } from '../../list-state.tsx';
import { RequestRow } from './request-row.tsx';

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

  if (error || !canCall('security.requests')) return null;
  return (
    <SettingsGroup
      id={sectionId}
      title="Waiting requests"
      hint="What an agent needs that is closed now. Each also waits on the Tasks page; an answer there or here counts once."
    >
      <ListState loading={loading} empty={count === 0}>
        Nothing is waiting.
      </ListState>
      {requests.map((request) => (
        <RequestRow key={request.id} request={request} onAnswered={reload} />
      ))}
    </SettingsGroup>
  );
}
