import { useEffect } from 'preact/hooks';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { ListRow } from '../../../controls/layout/list-row.tsx';
import { shortTime } from '../../../controls/time-texts.ts';
import { authorName } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { openNotes } from '../../../pane/tabs/open-pane.ts';

export function ChatNotesSection({ conversationId }: { conversationId: string }) {
  const { data: notes, reload } = useLoad(() => rpc.call('notes.meta', { conversationId }), [conversationId]);
  useEffect(
    () => rpc.on('notes.updated', (updated) => updated.conversationId === conversationId && reload()),
    [conversationId],
  );
  const facts = notes?.version
    ? [notes.updatedBy && authorName(notes.updatedBy), notes.updatedAt && shortTime(notes.updatedAt)]
    : [];
  return (
    <section>
      <ListRow
        icon="file-text"
        label="Notes"
        hint={facts.filter(Boolean).join(' · ')}
        onClick={() => openNotes(conversationId)}
      />
    </section>
  );
}
