import { classes } from '../../controls/classes.ts';
import { useOutdatedPartner } from '../../data/chats/outdated-partner.ts';
import { authorName, peopleById } from '../../data/organisation.ts';

/** In the chat with a colleague: what they do, or why nothing reaches them. */
export function ColleagueLine({ id }: { id: string }) {
  const outdated = useOutdatedPartner(id, authorName(id));
  const note = outdated ?? peopleById.value.get(id)?.title;
  return note ? (
    <p class={classes('ellipsis', outdated && 'away')} role={outdated ? 'status' : undefined} title={note}>
      {note}
    </p>
  ) : null;
}
