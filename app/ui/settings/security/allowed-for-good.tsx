import type { LastingGrant } from '../../../../common/records/lasting-grant.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useList } from '../../controls/hooks/use-list.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { liveList } from '../../data/live-list.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { ListState } from '../list-state.tsx';

const grantList = liveList({ method: 'security.grants', reread: ['task.upserted', 'person.upserted'] });

/** What "Always" has opened beside the switches above, and what apps' tools were said to cost. */
export function AllowedForGood() {
  const { data: grants, error, loading, reload } = useList(grantList);
  if (error || !canCall('security.grants')) return null;
  return (
    <SettingsGroup
      title="Kept answers"
      hint='What you answered with "Always" for a login, a connected app or other people, and whether a tool costs money. Once it is taken back, you are asked again.'
    >
      <ListState loading={loading} empty={grants.length === 0}>
        Nothing yet.
      </ListState>
      {grants.map((grant) => (
        <GrantRow key={grant.id} grant={grant} onTakenBack={reload} />
      ))}
    </SettingsGroup>
  );
}

function GrantRow({ grant: { id, title, detail }, onTakenBack }: { grant: LastingGrant; onTakenBack(): unknown }) {
  const [busy, run] = useBusyAction();
  const takeBack = () =>
    run(async () => {
      await rpc.call('security.takeBack', { id });
      await onTakenBack();
    }, 'Could not take it back');
  return (
    <SettingsRow label={title} hint={detail}>
      {canCall('security.takeBack') && (
        <Button variant="ghost" busy={busy} aria-label={`Take back: ${title}`} onClick={takeBack}>
          Take back
        </Button>
      )}
    </SettingsRow>
  );
}
