import { useEffect, useRef, useState } from 'preact/hooks';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { Button } from '../../../controls/button.tsx';
import { EmptyState } from '../../../controls/empty-state.tsx';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { useNow } from '../../../controls/use-now.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { ListState } from '../../list-state.tsx';
import { ChangeRow } from './change-row.tsx';

interface HistoryProps {
  /** The history is read again whenever one of these changes. */
  changeToken: string;
  texts: unknown;
}

const shownAtFirst = 8;
const whatItIs = 'Who changed which security setting or text, and when';
const itsLimits =
  'This local history keeps the latest 50 entries and up to 600 characters per value. This covers security switches, library sharing and agreement texts, not every security event. File edits are not attributed to a person or agent; a person entry identifies the session, not who operated it. Quick edits may appear as one. The history is not tamper-proof.';

export function SecurityHistory(props: HistoryProps) {
  const [open, setOpen] = useState(false);
  if (open) return <OpenHistory {...props} />;
  const show = (
    <Button variant="ghost" onClick={() => setOpen(true)}>
      Show history
    </Button>
  );
  return <SettingsGroup title="Changes" hint={whatItIs} actions={show} />;
}

function OpenHistory({ changeToken, texts }: HistoryProps) {
  const [all, setAll] = useState(false);
  const now = useNow(60_000);
  const { data: changes, error, loading, reload } = useLoad(() => rpc.call('settings.securityLog'), []);
  const first = useRef(true);
  useEffect(() => {
    if (!first.current) void reload();
    first.current = false;
  }, [changeToken, texts]);

  if (error) return null;
  const evicted = changes?.[0]?.evictedTotal;
  return (
    <SettingsGroup title="Changes" hint={`${whatItIs}. ${itsLimits}`}>
      <ListState loading={loading} empty={changes?.length === 0}>
        No changes yet.
      </ListState>
      {changes?.slice(0, all ? undefined : shownAtFirst).map((change) => (
        <ChangeRow key={`${change.at} ${change.field}`} change={change} now={now} />
      ))}
      {!all && changes && changes.length > shownAtFirst && (
        <div class="setting">
          <Button onClick={() => setAll(true)}>Show all {changes.length}</Button>
        </div>
      )}
      {!!evicted && (
        <EmptyState>
          At least {countOf(evicted, 'older entry was', 'older entries were')} removed to keep this history within its
          limit.
        </EmptyState>
      )}
    </SettingsGroup>
  );
}
