import './ask-card.css';
import type { Pile } from '../../../../../common/records/pile.ts';
import { listText, presentTexts } from '../../../../../common/text/present-texts.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { Card } from '../../../controls/layout/card.tsx';
import { piles } from '../../../data/piles.ts';
import { rpc } from '../../../foundation/link/rpc.ts';

/** Asks the owner what becomes of all that a colleague has brought at once. */
export function PileCards() {
  return piles.items.value.map((pile) => <PileCard key={pile.id} pile={pile} />);
}

function PileCard({ pile: { id, name, chats, tasks, messages } }: { pile: Pile }) {
  const [busy, run] = useBusyAction();
  const settle = (take: boolean) => run(() => rpc.call('people.settlePile', { id, take }), 'Could not do it');
  const them = chats + tasks + messages === 1 ? 'it' : 'them';
  const left = presentTexts([howMany(chats, 'chat'), howMany(tasks, 'task'), howMany(messages, 'message')]);
  return (
    <Card class="ask-card">
      <div>
        <b>
          {name}'s PC has left {listText(left)}
        </b>
        <small class="context">
          That is more than comes in within a day, so it waits for you, and no agent has read it. What you remove stays
          on {name}'s PC alone.
        </small>
      </div>
      <div class="line wrap">
        <Button variant="primary" busy={busy} onClick={() => settle(true)}>
          Take {them} in
        </Button>
        <Button disabled={busy} onClick={() => settle(false)}>
          Remove {them}
        </Button>
      </div>
    </Card>
  );
}

function howMany(count: number, what: string): string {
  return count > 0 ? `${count.toLocaleString('en')} ${count === 1 ? what : `${what}s`}` : '';
}
