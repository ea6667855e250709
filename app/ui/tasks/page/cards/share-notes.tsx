import './ask-card.css';
import './share-notes.css';
import { useState } from 'preact/hooks';
import type { KnowledgeItem } from '../../../../../common/records/knowledge.ts';
import { brief, countOf } from '../../../../../common/text/cut-text.ts';
import { Button } from '../../../controls/button.tsx';
import { Checkbox } from '../../../controls/choices/checkbox.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { Card } from '../../../controls/layout/card.tsx';
import { notesToShare } from '../../../data/notes-to-share.ts';
import { rpc } from '../../../foundation/link/rpc.ts';

/** Asks the owner once what agents may use when they work for others. */
export function ShareNotes() {
  const notes = notesToShare.items.value;
  const [chosen, setChosen] = useState<ReadonlySet<string>>();
  const [busy, run] = useBusyAction();
  const answer = (share: readonly KnowledgeItem[]) =>
    run(() => {
      const ids = share.map(({ id }) => id);
      const keep = notes.map(({ id }) => id).filter((id) => !ids.includes(id));
      return rpc.call('knowledge.share', { share: ids, keep });
    }, 'Could not save it');
  if (notes.length === 0) return null;
  const picked = notes.filter(({ id }) => chosen?.has(id));
  return (
    <Card class="ask-card share-notes">
      <div>
        <b>{countOf(notes.length, 'note')} may hold what is yours alone</b>
        <small class="context">
          They are from your private chats, or were written as files: by you, a command or a coding agent. What you
          share, agents also use when they work for colleagues, outside contacts and senders of mail. What you don't,
          they use for you alone.
        </small>
      </div>
      {chosen && (
        <fieldset class="notes" aria-label="Notes to share">
          {notes.map(({ id, title, description, body }) => (
            <Checkbox
              key={id}
              label={title}
              hint={brief(description || body, 120)}
              checked={chosen.has(id)}
              disabled={busy}
              onChange={(on) => setChosen(new Set(on ? [...chosen, id] : [...chosen].filter((one) => one !== id)))}
            />
          ))}
        </fieldset>
      )}
      <div class="line wrap">
        {chosen ? (
          <>
            <Button variant="primary" busy={busy} disabled={picked.length === 0} onClick={() => answer(picked)}>
              Share {picked.length}, keep {notes.length - picked.length} private
            </Button>
            <Button variant="ghost" disabled={busy} onClick={() => setChosen(undefined)}>
              Back
            </Button>
          </>
        ) : (
          <>
            <Button variant="primary" disabled={busy} onClick={() => setChosen(new Set())}>
              Choose
            </Button>
            <Button busy={busy} onClick={() => answer(notes)}>
              Share all
            </Button>
            <Button variant="ghost" disabled={busy} onClick={() => answer([])}>
              Keep private
            </Button>
          </>
        )}
      </div>
    </Card>
  );
}
